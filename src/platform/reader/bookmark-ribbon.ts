/** A ribbon at the top of a page with a bookmark. */
export function bookmarkRibbon(press: () => void): HTMLButtonElement {
  const ribbon = document.createElement('button')
  ribbon.ariaLabel = 'Bookmarks'
  ribbon.hidden = true
  ribbon.style.cssText =
    'position:absolute;right:18px;width:18px;height:30px;border:0;padding:0;z-index:1;background:#c0392b;clip-path:polygon(0 0,100% 0,100% 100%,50% 78%,0 100%)'
  ribbon.addEventListener('click', press)
  return ribbon
}
