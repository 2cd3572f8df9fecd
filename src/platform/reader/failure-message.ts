/** Shows a message in place of what couldn't be shown. */
export function showFailure(element: HTMLElement, text: string, color: string): void {
  const message = document.createElement('p')
  message.role = 'alert'
  message.textContent = text
  message.style.cssText = `margin:20% auto;max-width:24em;padding:1em;text-align:center;font:16px/1.5 'Source Sans 3',sans-serif;color:${color}`
  element.replaceChildren(message)
}
