/* Creates a real GGUF model of about 1 MB that llama.cpp can load and run. */

const WIDTH = 64
const FEED_FORWARD = 1400
const ALIGNMENT = 32
const VALUE = { uint32: 4, int32: 5, float32: 6, string: 8, array: 9 }
const TOKEN = { normal: 1, unknown: 2, control: 3, byte: 6 }
const END_TOKEN = 2

const uint32 = (value: number) => Buffer.from(Uint32Array.of(value).buffer)
const uint64 = (value: number) => Buffer.from(BigUint64Array.of(BigInt(value)).buffer)
const float32 = (value: number) => Buffer.from(Float32Array.of(value).buffer)
const string = (text: string) => Buffer.concat([uint64(Buffer.byteLength(text)), Buffer.from(text)])
const aligned = (bytes: Buffer) => Buffer.concat([bytes], Math.ceil(bytes.length / ALIGNMENT) * ALIGNMENT)
const field = (key: string, type: number, value: Buffer) => Buffer.concat([string(key), uint32(type), value])
const arrayField = (key: string, type: number, items: Buffer[]) =>
  field(key, VALUE.array, Buffer.concat([uint32(type), uint64(items.length), ...items]))

/**
 * Returns a model that always answers `sentence` (at most 63 words): its only layer does nothing, and the embedding of
 * each word selects the next. Each character of a prompt is one token.
 */
export function tinyGguf(sentence: string): Buffer {
  const words = sentence.split(' ')
  const tokens = [
    { text: '<unk>', type: TOKEN.unknown },
    { text: '<s>', type: TOKEN.control },
    { text: '</s>', type: TOKEN.control },
    ...Array.from({ length: 256 }, (_, byte) => ({
      text: `<0x${byte.toString(16).toUpperCase().padStart(2, '0')}>`,
      type: TOKEN.byte,
    })),
    { text: '▁', type: TOKEN.normal },
    ...words.map((word) => ({ text: `▁${word}`, type: TOKEN.normal })),
  ]
  const firstWord = tokens.length - words.length

  const embedding = new Float32Array(tokens.length * WIDTH)
  const output = new Float32Array(tokens.length * WIDTH)
  for (let token = 0; token < tokens.length; token++) {
    const wordsSaid = Math.max(0, token - firstWord + 1)
    embedding[token * WIDTH + wordsSaid] = 1
    if (wordsSaid) output[token * WIDTH + wordsSaid - 1] = 4
  }
  output[END_TOKEN * WIDTH + words.length] = 4

  const filled = (value: number, ...shape: number[]) => ({
    shape,
    values: new Float32Array(shape.reduce((size, length) => size * length)).fill(value),
  })
  const tensors = Object.entries({
    token_embd: { shape: [WIDTH, tokens.length], values: embedding },
    output: { shape: [WIDTH, tokens.length], values: output },
    output_norm: filled(1, WIDTH),
    'blk.0.attn_norm': filled(1, WIDTH),
    'blk.0.attn_q': filled(0, WIDTH, WIDTH),
    'blk.0.attn_k': filled(0, WIDTH, WIDTH),
    'blk.0.attn_v': filled(0, WIDTH, WIDTH),
    'blk.0.attn_output': filled(0, WIDTH, WIDTH),
    'blk.0.ffn_norm': filled(1, WIDTH),
    'blk.0.ffn_gate': filled(0, WIDTH, FEED_FORWARD),
    'blk.0.ffn_up': filled(0, WIDTH, FEED_FORWARD),
    'blk.0.ffn_down': filled(0, FEED_FORWARD, WIDTH),
  })

  const fields = [
    ...Object.entries({
      'general.architecture': 'llama',
      'tokenizer.ggml.model': 'llama',
      'tokenizer.chat_template':
        "{% for m in messages %}{{ m['role'] + ': ' + m['content'] + '\n' }}{% endfor %}",
    }).map(([key, value]) => field(key, VALUE.string, string(value))),
    ...Object.entries({
      'llama.block_count': 1,
      'llama.context_length': 4096,
      'llama.embedding_length': WIDTH,
      'llama.feed_forward_length': FEED_FORWARD,
      'llama.attention.head_count': 2,
      'llama.attention.head_count_kv': 2,
      'llama.rope.dimension_count': WIDTH / 2,
      'tokenizer.ggml.unknown_token_id': 0,
      'tokenizer.ggml.bos_token_id': 1,
      'tokenizer.ggml.eos_token_id': END_TOKEN,
    }).map(([key, value]) => field(key, VALUE.uint32, uint32(value))),
    field('llama.attention.layer_norm_rms_epsilon', VALUE.float32, float32(1e-5)),
    arrayField(
      'tokenizer.ggml.tokens',
      VALUE.string,
      tokens.map(({ text }) => string(text)),
    ),
    arrayField(
      'tokenizer.ggml.scores',
      VALUE.float32,
      tokens.map(() => float32(0)),
    ),
    arrayField(
      'tokenizer.ggml.token_type',
      VALUE.int32,
      tokens.map(({ type }) => uint32(type)),
    ),
  ]

  const header = [Buffer.from('GGUF'), uint32(3), uint64(tensors.length), uint64(fields.length), ...fields]
  const data: Buffer[] = []
  let offset = 0
  for (const [name, { shape, values }] of tensors) {
    header.push(
      string(`${name}.weight`),
      uint32(shape.length),
      ...shape.map(uint64),
      uint32(0),
      uint64(offset),
    )
    const bytes = aligned(Buffer.from(values.buffer))
    data.push(bytes)
    offset += bytes.length
  }
  return Buffer.concat([aligned(Buffer.concat(header)), ...data])
}
