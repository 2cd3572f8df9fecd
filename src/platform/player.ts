/** On a phone its own player stands here. */
export * as player from './player/player.ts'
