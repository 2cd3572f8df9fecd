import { isTap } from '#app/core/performance/tap-timing.ts'
import { countUsage } from '#app/core/reporting/usage.ts'
import { recordOf } from '#app/lib/json/loose-json.ts'
import type { Touch } from '#app/platform/touches.ts'

/** Counts which controls are used, by names from the code and never by text on the screen. */

const TAP_MAX_HOLD_MS = 600
const READING_PREFIX = 'reading.'
const iconName = /^(?=.{1,48}$)[a-z0-9]+(\.[a-z0-9]+){0,5}$/

/** A node of React's rendered tree. */
type TreeNode = {
  type?: unknown
  memoizedProps?: unknown
  return?: TreeNode | null
  child?: TreeNode | null
  sibling?: TreeNode | null
}

/** Returns React's node for an element, which is stored under a key with a random ending. */
const touchedNode = (target: unknown): TreeNode =>
  recordOf(Object.entries(recordOf(target)).find(([key]) => key.startsWith('__reactFiber$'))?.[1])

function textProp(nodes: TreeNode[], name: string): string | undefined {
  return nodes
    .map((node) => recordOf(node.memoizedProps)[name])
    .find((value): value is string => typeof value === 'string' && value !== '')
}

function isPressable({ memoizedProps }: TreeNode): boolean {
  const { onPress, disabled } = recordOf(memoizedProps)
  return typeof onPress === 'function' && !disabled
}

function ancestry(node: TreeNode, length: number): TreeNode[] {
  return node.return && length > 1 ? [node, ...ancestry(node.return, length - 1)] : [node]
}

function collectDescendants(parent: TreeNode, depth: number, found: TreeNode[]): TreeNode[] {
  if (depth > 10) return found
  for (let node = parent.child; node && found.length < 60; node = node.sibling) {
    found.push(node)
    collectDescendants(node, depth + 1, found)
  }
  return found
}

const generalTestId = (testId: string): string =>
  testId
    .split('-')
    .map((part) => (/^[a-z]*$/.test(part) ? part : '*'))
    .join('-')

function buttonNameFromNode(node: TreeNode, icons: readonly unknown[]): string | undefined {
  const upwards = ancestry(node, 30)
  const pressable = upwards.find(isPressable)
  if (!pressable) return undefined
  const inside = upwards.slice(0, upwards.indexOf(pressable) + 1)
  const label = textProp([...inside, ...ancestry(pressable, 4)], 'sentry-label')
  if (label) return label
  const testId = textProp(inside, 'testID')
  if (testId) return generalTestId(testId)
  const icon = collectDescendants(pressable, 1, [])
    .filter(({ type }) => icons.includes(type))
    .map((each) => textProp([each], 'name'))
    .find((name) => name && iconName.test(name))
  return icon ? `icon:${icon}` : 'unlabeled'
}

const taps: { options?: { icons: unknown[]; screen: () => string }; start?: Touch } = {}

export function installUsageTaps(options: { icons: unknown[]; screen: () => string }): void {
  taps.options = options
}

export function usageTouchStart(touch: Touch): void {
  if (taps.options) taps.start = touch
}

export function usageTouchEnd(lift: Touch): void {
  const { options, start } = taps
  taps.start = undefined
  if (!options || !start || !isTap(start, lift, TAP_MAX_HOLD_MS)) return
  const name = buttonNameFromNode(touchedNode(start.target), options.icons)
  const screen = options.screen()
  if (name?.startsWith(READING_PREFIX)) countUsage('reading', name.slice(READING_PREFIX.length), { screen })
  else if (name) countUsage('button', name, { screen })
}
