import { useEffect } from 'react'
import { DRAWN_BY_BROWSER } from '#app/platform/system.ts'
import { dialogInFront } from '#app/ui/sheets/dialog-in-front.ts'

let status: HTMLElement | undefined
let timer: ReturnType<typeof setTimeout>

/** Lets screen readers say what has happened where neither the focus nor a changed text tells them. */
export function announce(text: string): void {
  if (!DRAWN_BY_BROWSER) return
  if (!status) {
    status = document.createElement('div')
    status.role = 'status'
    status.className = 'sr-only'
  }
  status.textContent = ''
  // Screen readers ignore what is behind a dialog
  const place = dialogInFront() ?? document.body
  if (status.parentElement !== place) place.append(status)
  // They read out only changes, and only of an element that was there before
  clearTimeout(timer)
  timer = setTimeout(() => (status!.textContent = text), 100)
}

/** Announces a text that appears with its element, such as the number of results, and each change of it. */
export function useAnnouncement(text: string | undefined): void {
  useEffect(() => {
    if (text) announce(text)
  }, [text])
}
