export { clear, get, getSeveral, keys, remove, set } from '../key-values.ts'
