import type { Step } from './page-gestures.ts'

/**
 * Turns pages for screen readers and keyboards. The button is visible only while it has the focus, in the middle of the
 * page, where no bar covers it.
 */
export function pageButton(label: string, step: Step, turn: (step: Step) => void): HTMLButtonElement {
  const button = document.createElement('button')
  button.textContent = label
  button.style.cssText =
    'position:absolute;z-index:2;left:50%;top:50%;transform:translate(-50%,-50%);padding:8px 16px;border:0;border-radius:20px;background:#1c1c1e;color:#fff;font:14px "Source Sans 3",sans-serif'
  const show = (shown: boolean) => {
    button.style.opacity = shown ? '1' : '0'
    button.style.pointerEvents = shown ? 'auto' : 'none'
  }
  show(false)
  button.addEventListener('focus', () => show(true))
  button.addEventListener('blur', () => show(false))
  button.addEventListener('click', () => turn(step))
  return button
}
