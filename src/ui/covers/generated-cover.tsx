import { CoverWords } from './cover-words.tsx'

const palette = ['#7A3B2E', '#5B4A89', '#2E6B5E', '#8A5A2B', '#3E5F8A', '#7A2E55', '#4A6B2E', '#5E5E6B']

/** Returns a colour that depends only on the text. */
export function generatedCoverColor(seed: string): string {
  let hash = 0
  for (let at = 0; at < seed.length; at++) hash = (Math.imul(hash, 31) + seed.charCodeAt(at)) | 0
  return palette[Math.abs(hash) % palette.length]!
}

/** The cover of a book without a picture. */
export const GeneratedCover = ({
  title,
  author,
  showText = true,
}: {
  title: string
  author?: string
  showText?: boolean
}) => (
  <CoverWords
    className="size-full px-[8%] py-3"
    style={{ backgroundColor: generatedCoverColor(title) }}
    title={showText ? title : undefined}
    titleLines={5}
    titleClassName="text-white/90"
    author={showText ? author : undefined}
    authorClassName="text-white/85"
  />
)
