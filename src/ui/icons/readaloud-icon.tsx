import { Path, Svg } from 'react-native-svg'
import { withUniwind } from 'uniwind'

/** A line drawing in the text colour of its classes. */
export const LineDrawing = withUniwind(Svg)

type Props = { size?: number; color?: string; className?: string }

/** An open book with sound waves. */
export const ReadaloudIcon = ({
  size = 16,
  className = '',
  color = className ? undefined : '#000',
}: Props) => (
  <LineDrawing
    aria-hidden
    width={size}
    height={size}
    viewBox="0 0 24 24"
    className={className}
    color={color}
    fill="none"
    stroke="currentColor"
    strokeWidth={2}
    strokeLinecap="round"
    strokeLinejoin="round"
  >
    <Path d="M6.3 8.3a9.5 9.5 0 0 1 13.4 0M9 10.8a5.7 5.7 0 0 1 8 0M20.9 15.4h-4.4c-2 0-3.5 1.2-3.5 3.2c0-2-1.5-3.2-3.5-3.2H5.1" />
  </LineDrawing>
)
