import { primaryLanguage } from '#app/lib/speech/sentences.ts'
import { isRecordable } from '#app/platform/speech/synthesis.ts'
import type { TtsVoice } from '#app/platform/speech/voices.ts'

const SOURCES = {
  app: { note: 'from another app', rank: 0 },
  personal: { note: 'Personal Voice', rank: 1 },
  apple: { note: '', rank: 2 },
}
const ENGLISH_SAMPLE =
  'Chapter twelve. “Are you sure?” Mira asked, as the lantern flickered over the old map.'
const SAMPLES = new Map(
  Object.entries({
    es: 'Capítulo doce. “¿Estás segura?”, preguntó Mira, mientras la linterna parpadeaba sobre el viejo mapa.',
    fr: 'Chapitre douze. « Tu es sûre ? » demanda Mira, tandis que la lanterne vacillait sur la vieille carte.',
    de: 'Kapitel zwölf. „Bist du sicher?“, fragte Mira, als die Laterne über der alten Karte flackerte.',
    it: 'Capitolo dodici. «Sei sicura?» chiese Mira, mentre la lanterna tremolava sulla vecchia mappa.',
    pt: 'Capítulo doze. “Tem certeza?”, perguntou Mira, enquanto a lanterna tremeluzia sobre o velho mapa.',
    ja: '第十二章。「本当に？」とミラは尋ねた。ランタンの灯りが古い地図の上で揺れていた。',
    zh: '第十二章。“你确定吗？”米拉问道，灯笼的光在旧地图上摇曳。',
  }),
)

export const voiceDetail = ({ id, language, languages, quality, source, downloaded }: TtsVoice): string =>
  [
    languages ? `${languages.length} languages` : language,
    quality !== 'default' && quality,
    SOURCES[source ?? 'apple'].note,
    downloaded === false && 'not downloaded',
    !isRecordable({ id }) && 'only reads aloud',
  ]
    .filter(Boolean)
    .join(' · ')

export const voiceLabel = (voice: TtsVoice): string => `${voice.name} · ${voiceDetail(voice)}`

const rank = ({ novelty, source }: TtsVoice) => (novelty ? 3 : SOURCES[source ?? 'apple'].rank)
export const sortVoicesForPicker = (voices: readonly TtsVoice[]): TtsVoice[] =>
  voices.toSorted((a, b) => rank(a) - rank(b))

export const voiceSampleText = (language?: string | null): string =>
  SAMPLES.get(primaryLanguage(language ?? 'en')) ?? ENGLISH_SAMPLE

export const canPlayVoiceSample = ({ engine, downloaded }: TtsVoice): boolean =>
  engine === 'apple' || downloaded === true
