import { once } from 'es-toolkit/function'
import { createContext, use, useLayoutEffect, useRef, type ReactNode } from 'react'
import { Platform, Text as PlatformText, type TextProps as PlatformTextProps } from 'react-native'
import { ariaProps } from '#app/ui/accessibility/accessibility.ts'
import { cn } from '#app/ui/theme/variants.ts'
import { type FittingText, followTextSize, shrinkToFit, textUnit } from './text-scaling.ts'

const variants = {
  muted: 'text-muted-foreground',
  small: 'text-sm',
  large: 'text-lg font-semibold',
  h2: 'font-display text-3xl text-balance',
  h3: 'font-display text-2xl text-balance',
  h4: 'font-display text-xl text-balance',
}

export type TextProps = PlatformTextProps & { variant?: keyof typeof variants }

/** Classes for every text inside. A text's own classes take precedence. */
export const TextClassContext = createContext('')
/** A text within another text inherits its style. */
const InsideText = createContext(false)

/** Vietnamese letters and other scripts, which Young Serif lacks. */
const beyondDisplayFont = /[Ơ-ưẠ-ỹ]|(?!\p{sc=Latin})\p{L}/u
/** Draws a title in one font. Otherwise single letters of a word would come from another. */
const inOneFont = (classes: string, children: ReactNode) =>
  classes.includes('font-display') && typeof children === 'string' && beyondDisplayFont.test(children)
    ? classes.replace('font-display', 'font-serif font-semibold')
    : classes

const holdsElements = (children: ReactNode) =>
  Array.isArray(children) ? children.some(holdsElements) : typeof children === 'object' && children !== null

export function Text({ variant, className, children, ...rest }: TextProps) {
  const inherited = use(TextClassContext)
  const inside = use(InsideText)
  const Drawn = Platform.OS === 'web' ? BrowserText : PlatformText
  return (
    <Drawn
      {...rest}
      className={inOneFont(
        cn(
          !inside && 'text-foreground font-sans text-base',
          variant && variants[variant],
          !inside && inherited,
          className,
        ),
        children,
      )}
    >
      {!inside && holdsElements(children) ? <InsideText value>{children}</InsideText> : children}
    </Drawn>
  )
}

/**
 * Cuts a text after one line if it mixes Arabic or Hebrew with Latin words. A single line is cut at its end on the
 * screen, where the first words of the right-to-left part are. A text with several lines loses its last words.
 */
const brokenAfterOneLine = ({
  numberOfLines,
  children,
  style,
}: PlatformTextProps): PlatformTextProps | false =>
  numberOfLines === 1 &&
  typeof children === 'string' &&
  /[\u0590-\u08ff]/.test(children) &&
  /[a-z]/i.test(children) && {
    numberOfLines: 2,
    style: [style, { WebkitLineClamp: 1, wordBreak: 'break-all' } as object],
  }

/** Adds properties that React Native supports on phones but not in the browser. */
function BrowserText({ adjustsFontSizeToFit, ...given }: PlatformTextProps) {
  const props = { ...given, ...brokenAfterOneLine(given) }
  const { style, onPress, role, accessibilityRole } = props
  const unit = textUnit(props)
  const drawn = {
    // Level 1 is the page's own title, which sets it itself
    ...((role === 'heading' || accessibilityRole === 'header') && { 'aria-level': 2 }),
    ...props,
    ...ariaProps(props),
    style: unit ? [followTextSize(style), { '--text-unit': unit } as object] : style && followTextSize(style),
    ...(onPress && {
      role: role ?? (accessibilityRole ? undefined : 'link'),
      tabIndex: 0,
    }),
  } as PlatformTextProps
  return adjustsFontSizeToFit ? <TextThatFits {...drawn} unit={unit} /> : <PlatformText {...drawn} />
}

/** By the element around them, whose size decides. */
const fittingTexts = new Map<Element, Set<FittingText>>()
/** Called between the next layout and the paint. */
const sizeObserver = once(
  () =>
    new ResizeObserver((changed) =>
      shrinkToFit(changed.flatMap(({ target }) => [...(fittingTexts.get(target) ?? [])])),
    ),
)

function TextThatFits({ unit, ...props }: PlatformTextProps & { unit?: string }) {
  const element = useRef<HTMLElement>(null)
  const least = props.minimumFontScale
  useLayoutEffect(() => {
    const text = { element: element.current!, unit, least }
    const around = text.element.parentElement!
    const texts = fittingTexts.get(around) ?? new Set()
    fittingTexts.set(around, texts.add(text))
    // Otherwise Chrome reports an element again only after it has changed its size
    sizeObserver().unobserve(around)
    sizeObserver().observe(around)
    return () => {
      texts.delete(text)
      if (texts.size) return
      fittingTexts.delete(around)
      sizeObserver().unobserve(around)
    }
  })
  return <PlatformText {...props} ref={element as never} />
}
