import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'

setFlagsFromString('--expose-gc')
const collect = runInNewContext('gc') as (options: { type: 'minor' }) => void

/**
 * Collects recent garbage. Node does so only now and then, and until then a long download takes new memory for every
 * part, which can cost more time than all the rest.
 */
export const freeMemory = () => collect({ type: 'minor' })
