/** On a phone its own player stands here. */
export * as player from '#app/player/player.ts'
