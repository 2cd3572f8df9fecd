/** On a phone its own music player stands here. */
export * as musicPlayer from './player/music-player.ts'
