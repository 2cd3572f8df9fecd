/** Shows that a page was made for the other orientation of the screen, until it is turned. */
export function orientationHint(root: HTMLElement) {
  const hint = document.createElement('p')
  hint.role = 'status'
  hint.hidden = true
  hint.style.cssText =
    'position:absolute;z-index:1;left:50%;bottom:16px;transform:translateX(-50%);margin:0;padding:8px 16px;border-radius:20px;background:#1c1c1edd;color:#fff;font:14px "Source Sans 3",sans-serif;white-space:nowrap;pointer-events:none'
  root.append(hint)
  let said = false
  return {
    show(wanted: string | undefined) {
      const stands = root.clientWidth > root.clientHeight ? 'landscape' : 'portrait'
      const matters = (wanted === 'landscape' || wanted === 'portrait') && wanted !== stands
      hint.hidden = !matters || said
      hint.textContent = `Made for a ${wanted === 'landscape' ? 'wide' : 'tall'} screen: turn yours if you can`
      said = matters
    },
  }
}
