import { accentPalettes } from '#app/lib/theme/colors.ts'

const DEFAULT_LIST_ICON = 'list.bullet'
export const DEFAULT_LIST_COLOR = '#5856d6'

const LIST_ICON_GROUPS = {
  General:
    'list.bullet list.bullet.rectangle.fill square.grid.2x2.fill rectangle.stack.fill tray.fill tray.full.fill folder.fill archivebox.fill shippingbox.fill checklist',
  Reading:
    'book.fill book.closed.fill books.vertical.fill text.book.closed.fill character.book.closed.fill bookmark.fill bookmark.circle.fill graduationcap.fill newspaper.fill doc.text.fill',
  Listening:
    'headphones music.note speaker.wave.2.fill waveform music.note.list mic.fill radio.fill dot.radiowaves.left.and.right play.circle.fill pause.circle.fill ear.fill',
  Favorites:
    'star.fill heart.fill flame.fill sparkles crown.fill trophy.fill rosette hand.thumbsup.fill bell.fill eyes',
  Tags: 'tag.fill flag.fill pin.fill bookmark.circle checkmark.seal.fill lock.fill clock.fill calendar person.fill person.2.fill',
  Nature:
    'leaf.fill moon.fill sun.max.fill bolt.fill cloud.fill drop.fill snowflake tortoise.fill hare.fill pawprint.fill',
  Objects:
    'briefcase.fill gift.fill cup.and.saucer.fill cart.fill bag.fill music.note film.fill gamecontroller.fill paintbrush.fill camera.fill trash trash.fill trash.circle.fill toilet.fill',
}
/** An icon can be in two groups, so each option has its own key. */
export const LIST_ICON_OPTIONS = Object.entries(LIST_ICON_GROUPS).flatMap(([group, names]) =>
  names.split(' ').map((name) => ({ key: `${group}:${name}`, name })),
)

export const listIcon = (icon: string | null | undefined): string => icon || DEFAULT_LIST_ICON

/** A stored colour is a hex colour or the name of an accent palette. */
export const listColorToHex = (color: string | null | undefined): string | undefined =>
  color?.startsWith('#') ? color : Object.entries(accentPalettes).find(([name]) => name === color)?.[1][5]
