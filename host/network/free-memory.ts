import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'

setFlagsFromString('--expose-gc')
const collect = runInNewContext('gc') as (options: { type: 'minor' }) => void

/**
 * Gives back what was used a moment ago. Node does so only now and then: a long download takes new memory for every
 * part until then, which can cost more time than all the rest.
 */
export const freeMemory = () => collect({ type: 'minor' })
