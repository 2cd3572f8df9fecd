const style = `
  dialog.notice { margin: auto; font: 1rem/1.5 system-ui, sans-serif; color: CanvasText; background: Canvas;
    border: 1px solid color-mix(in srgb, CanvasText 15%, transparent); border-radius: 16px; padding: 24px;
    max-width: min(340px, calc(100vw - 48px)); box-sizing: border-box; text-align: center; outline: none }
  dialog.notice::backdrop { background: color-mix(in srgb, Canvas 70%, transparent); backdrop-filter: blur(3px) }
  dialog.notice h1 { font-size: 1.125rem; font-weight: 600; margin: 0 0 8px }
  dialog.notice p { margin: 0; opacity: .7 }
  dialog.notice button { font: inherit; font-weight: 600; margin: 20px 0 0; padding: 10px 20px; border: 0;
    border-radius: 999px; color: Canvas; background: CanvasText; cursor: pointer }`

/** Covers the app with a message. Made of plain elements, as it is needed when the app itself can't run. */
export function showNotice(title: string, text: string, button?: { label: string; press: () => void }) {
  document.querySelector('dialog.notice')?.remove()
  const part = (name: string, content: string) =>
    Object.assign(document.createElement(name), { textContent: content })
  const notice = document.createElement('dialog')
  notice.className = 'notice'
  notice.append(part('style', style), part('h1', title), part('p', text))
  if (button) notice.append(Object.assign(part('button', button.label), { onclick: button.press }))
  notice.addEventListener('cancel', (event) => event.preventDefault())
  document.body.append(notice)
  notice.showModal()
}
