import { memo, type ReactNode } from 'react'
import { Linking, View } from 'react-native'
import { Text } from '#app/ui/text/text.tsx'
import { cn } from '#app/ui/theme/variants.ts'
import { type DescriptionNode, parseDescription, safeLinkAddress } from './description-parser.ts'

const PARAGRAPH_TAGS = /^(p|div|h[1-6]|blockquote)$/
const INLINE_STYLES = new Map(
  Object.entries({
    b: 'font-bold',
    strong: 'font-bold',
    i: 'italic',
    em: 'italic',
    u: 'underline',
    a: 'underline',
    s: 'line-through',
    strike: 'line-through',
    del: 'line-through',
    span: '',
    sub: '',
    sup: '',
  }),
)

function renderInline(node: DescriptionNode, key: number): ReactNode {
  if (node.type === 'text') return node.text
  if (node.tag === 'br') return '\n'
  const address = node.tag === 'a' ? safeLinkAddress(node.attrs['href']) : null
  return (
    <Text
      key={key}
      className={INLINE_STYLES.get(node.tag)}
      onPress={address ? () => void Linking.openURL(address).catch(() => {}) : undefined}
    >
      {node.children.map(renderInline)}
    </Text>
  )
}

const Block = ({ className, children }: { className?: string; children: ReactNode }) => (
  <Text selectable className={cn('text-sm leading-relaxed [text-align:start]', className)}>
    {children}
  </Text>
)
const renderListItem = (children: DescriptionNode[], marker: string, key: number) => (
  <Block key={key} className="mb-1 ps-4">
    {marker}
    {children.map(renderInline)}
  </Block>
)

function renderBlock(node: DescriptionNode, key: number): ReactNode {
  if (node.type === 'text') return node.text.trim() ? <Block key={key}>{node.text}</Block> : null
  const { tag, children } = node
  if (tag === 'ul' || tag === 'ol')
    return children
      .flatMap((child) => (child.type === 'element' && child.tag === 'li' ? [child] : []))
      .map((item, index) => renderListItem(item.children, tag === 'ol' ? `${index + 1}. ` : '• ', index))
  if (tag === 'li') return renderListItem(children, '• ', key)
  if (PARAGRAPH_TAGS.test(tag))
    return (
      <Block key={key} className="mb-2 last:mb-0">
        {children.map(renderInline)}
      </Block>
    )
  if (tag === 'br' || INLINE_STYLES.has(tag)) return <Block key={key}>{renderInline(node, 0)}</Block>
  return children.map(renderBlock)
}

/** Renders a description with the app's own text components: its markup never reaches the page. */
export const BookDescription = memo(function BookDescription({
  description,
}: {
  description: string | null
}) {
  return description ? (
    <View className="px-5 py-4">{parseDescription(description).map(renderBlock)}</View>
  ) : null
})
