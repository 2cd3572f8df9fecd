const setOf = (words: string): ReadonlySet<string> => new Set(words.split(/\s+/))

/** Titles that distinguish members of a family, and so are part of the name. */
export const HONORIFICS = setOf(`mr mrs ms miss sir dame lady lord madam madame mademoiselle monsieur mme mlle
  herr frau don king queen prince princess duke duchess count countess baron baroness aunt uncle father mother
  brother sister saint st`)

/** Titles that are left out of the name. */
export const RANKS = setOf(`dr doctor professor prof captain capt colonel col major general admiral commander
  lieutenant sergeant corporal inspector detective constable officer agent judge president senator governor
  reverend rev master mistress cousin`)

export const PARTICLES = setOf('de del della di da du la le van von der den bin ibn al')

export const PLACE_PREFIXES = setOf('cape fort lake loch mount mt new port river')
/** The head word of a place's name. */
export const PLACE_WORDS =
  setOf(`abbey avenue bay beach bridge cape castle city coast county creek desert falls
  forest fort gate gulf hall harbor harbour heights hill hills house inn island islands isle isles kingdom lake
  lane manor mount mountain mountains ocean palace park port river road sea seas square station strait straits
  street tower town valley village`)

/** The head word of an organisation's name. */
export const ORG_WORDS = setOf(`academy agency army association bank brotherhood bureau church club college
  commission committee company corporation council department foundation guild inc institute league ltd ministry
  museum navy office order party regiment school society union university`)

/** Capitalised in the middle of a sentence, and yet no names. */
export const NOT_NAMES = setOf(`january february march april may june july august september october november
  december monday tuesday wednesday thursday friday saturday sunday christmas easter michaelmas god gods heaven
  christian christians english french roman aye oh o ok okay chapter part book volume prologue epilogue`)

const SPEECH = 'said says replied cried asked answered whispered shouted muttered exclaimed continued'
export const BEFORE_PERSON = setOf(`${SPEECH} told dear poor`)
export const AFTER_PERSON = setOf(`${SPEECH} thought looked smiled laughed nodded sighed turned knew felt saw
  took sat stood went who himself herself 's`)
export const BEFORE_PLACE = setOf('in at near into throughout across reached leave leaving visit off')
