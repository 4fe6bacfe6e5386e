// For tests: speech models in the form of the real ones, a few kilobytes each. One always hears the same words, the other hums.

type Shape = (number | string)[]
/**
 * A number in the shape is a fixed size, a string the name of a size that is open until the model
 * runs; `port` writes the two differently.
 */
type Port = [name: string, type: number, shape: Shape]
/**
 * Options hold whole numbers only, because `writeModel` marks each of them as an integer
 * attribute.
 */
type Step = [operation: string, inputs: string[], outputs: string[], options?: Record<string, number>]
/**
 * Names tie the parts together: a step takes its inputs from ports, constants or the outputs of
 * steps before it, so ONNX needs the steps in the order in which they run. A constant without a
 * type is a float.
 */
type Graph = {
  inputs: Port[]
  outputs: Port[]
  constants: [name: string, shape: number[], values: number[], type?: number][]
  steps: Step[]
  notes: Record<string, string | number>
}

/**
 * ONNX's own codes for the type of an element: 32-bit floats, and below them 64-bit and 32-bit
 * integers.
 */
const float = 1
const integer = 7
const smallInteger = 6

// ---- the file form of ONNX models: protocol buffers, written by field number

function number(value: number): Buffer {
  // Seven bits to a byte, the lowest first, with 128 added to each byte that has another behind
  // it: 300 becomes 172, 2. Only whole numbers from 0 up come out right.
  const bytes: number[] = []
  let rest = value
  for (; rest > 127; rest = Math.floor(rest / 128)) bytes.push((rest % 128) + 128)
  return Buffer.from([...bytes, rest])
}
/**
 * The key in front is the field number times 8, plus 0 for a number or 2 for bytes with their
 * length. So `field(8, field(2, 17))` is 66, 2, 16, 17: the inner field 16, 17 behind its own key
 * and length.
 */
function field(id: number, content: number | string | Buffer): Buffer {
  if (typeof content === 'number') return Buffer.concat([number(id * 8), number(content)])
  // Strings become UTF-8 and buffers are copied as they are. The length has to be taken
  // afterwards, as it counts bytes and not letters.
  const bytes = Buffer.from(content as string)
  return Buffer.concat([number(id * 8 + 2), number(bytes.length), bytes])
}
/**
 * A message has no frame of its own; it is its fields in a row, and the field around it tells the
 * length.
 */
function all(...fields: Buffer[]): Buffer {
  return Buffer.concat(fields)
}

/**
 * From the outside in: the name, then a type that is a tensor, with its element code and its
 * shape.
 */
function port([name, type, shape]: Port): Buffer {
  const sizes = shape.map((size) => field(1, typeof size === 'number' ? field(1, size) : field(2, size)))
  return all(field(1, name), field(2, field(1, all(field(1, type), field(2, all(...sizes))))))
}

/**
 * The numbers are those of ONNX's schema: in the graph, 1 is a step, 5 a constant, 11 an input and
 * 12 an output. Readers skip fields they don't know, so a wrong number loses a part without a word
 * or breaks the model when it is loaded.
 */
function writeModel({ inputs, outputs, constants, steps, notes }: Graph): Buffer {
  const graph = all(
    ...steps.map(([operation, from, to, options = {}]) => {
      // The value goes into field 3, the one for integers, and field 20 has to say so with a 2.
      const settings = Object.entries(options).map(([name, value]) => field(5, all(field(1, name), field(3, value), field(20, 2))))
      // Inputs and outputs count by position: `Gather` takes the table first and the indices
      // second.
      return field(1, all(...from.map((name) => field(1, name)), ...to.map((name) => field(2, name)), field(4, operation), ...settings))
    }),
    field(2, 'test'),
    ...constants.map(([name, shape, values, type = float]) => {
      // Raw bytes must match the declared type: 4 for each float, 8 for each integer. The -1 of a
      // shape becomes eight bytes of 255. `BigInt` throws on a fraction.
      const raw = type === float ? Float32Array.from(values) : BigInt64Array.from(values.map(BigInt))
      return field(5, all(...shape.map((size) => field(1, size)), field(2, type), field(8, name), field(9, Buffer.from(raw.buffer))))
    }),
    ...inputs.map((one) => field(11, port(one))),
    ...outputs.map((one) => field(12, port(one))),
  )
  // Metadata in ONNX is text on both sides, so numbers are turned into strings.
  const properties = Object.entries(notes).map(([name, value]) => field(14, all(field(1, name), field(2, String(value)))))
  // Format version 8, and version 17 of the standard operators; no domain is named, which means
  // ONNX's own.
  return all(field(1, 8), field(7, graph), field(8, field(2, 17)), ...properties)
}

// ---- speech to text

/** The encoder, the decoder and the words of a model that always hears `text`. */
export function listeningModel(text: string): { encoder: Buffer; decoder: Buffer; tokens: Buffer } {
  // Cuts before each blank and keeps it with the word behind it: "one two" gives "one" and " two",
  // which join to the same text again.
  const words = text.split(/(?= )/)
  // These numbers are places in the list of `tokens` below; the words start at 8, behind the eight
  // special ones. Change both together.
  const [sot, eot, english, german, transcribe, translate, plain, noSpeech, first] = [0, 1, 2, 3, 4, 5, 6, 7, 8]
  // For "one two" it is 10. Tokens 0 to 7 are then followed by 8, 8 by 9, and 9, the last word, by
  // `eot`.
  const size = first! + words.length
  // Each token says which one follows.
  const next = Array.from({ length: size }, (_, token) => (token >= first! ? (token + 1 < size ? token + 1 : eot!) : first!))
  // The 448 and the 4 are repeated in the notes as `n_text_ctx` and `n_text_state`.
  const cache: Shape = [1, 1, 448, 4]
  const cross: Shape = [1, 1, 'frames', 4]
  // The sound is only given another shape: 80 values a frame become 20 rows of 4. What it contains
  // has no effect on the words, as no step of the decoder reads the result.
  const encoder = writeModel({
    inputs: [['mel', float, [1, 80, 'frames']]],
    outputs: [
      ['n_layer_cross_k', float, cross],
      ['n_layer_cross_v', float, cross],
    ],
    constants: [['shape', [4], [1, 1, -1, 4], integer]],
    steps: [
      ['Reshape', ['mel', 'shape'], ['n_layer_cross_k']],
      ['Reshape', ['mel', 'shape'], ['n_layer_cross_v']],
    ],
    notes: {
      model_type: 'whisper-test',
      version: 1,
      maintainer: 'test',
      n_mels: 80,
      n_audio_ctx: 1500,
      n_audio_state: 4,
      n_audio_head: 1,
      n_audio_layer: 1,
      n_vocab: size,
      n_text_ctx: 448,
      n_text_state: 4,
      n_text_head: 1,
      n_text_layer: 1,
      sot_sequence: `${sot},${english},${transcribe}`,
      all_language_tokens: `${english},${german}`,
      all_language_codes: 'en,de',
      sot: sot!,
      sot_index: 0,
      eot: eot!,
      blank_id: first!,
      is_multilingual: 1,
      no_speech: noSpeech!,
      non_speech_tokens: `${noSpeech}`,
      transcribe: transcribe!,
      translate: translate!,
      sot_prev: sot!,
      sot_lm: sot!,
      no_timestamps: plain!,
    },
  })
  // `next` is a square table with a single 1 in each row, in the column of the token that follows.
  // `Gather` picks a row for each token, so the highest score at any position is the follower,
  // whatever came before. The caches pass through unchanged.
  const decoder = writeModel({
    inputs: [
      ['tokens', integer, [1, 'count']],
      ['in_n_layer_self_k_cache', float, cache],
      ['in_n_layer_self_v_cache', float, cache],
      ['n_layer_cross_k', float, cross],
      ['n_layer_cross_v', float, cross],
      ['offset', integer, [1]],
    ],
    outputs: [
      ['logits', float, [1, 'count', size]],
      ['out_n_layer_self_k_cache', float, cache],
      ['out_n_layer_self_v_cache', float, cache],
    ],
    constants: [['next', [size, size], next.flatMap((token) => Array.from({ length: size }, (_, other) => (other === token ? 1 : 0)))]],
    steps: [
      ['Gather', ['next', 'tokens'], ['logits'], { axis: 0 }],
      ['Identity', ['in_n_layer_self_k_cache'], ['out_n_layer_self_k_cache']],
      ['Identity', ['in_n_layer_self_v_cache'], ['out_n_layer_self_v_cache']],
    ],
    notes: {},
  })
  // The place in this list is the id, so it has to keep the order of the numbers above.
  const tokens = ['<sot>', '<eot>', '<en>', '<de>', '<transcribe>', '<translate>', '<plain>', '<silence>', ...words]
  // Base64 keeps the blank of a word apart from the one before the id: " two" with id 9 is the
  // line "IHR3bw== 9".
  return { encoder, decoder, tokens: Buffer.from(tokens.map((token, id) => `${Buffer.from(token).toString('base64')} ${id}\n`).join('')) }
}

/** The same in the form of a model that goes through the sound once, and says at each step which token comes next. */
export function steppingModel(text: string): { encoder: Buffer; decoder: Buffer; joiner: Buffer; tokens: Buffer } {
  // Here the tokens are written as plain text, so the blank in front of a word becomes a mark.
  // There is at most one in each piece, and one `replace` is enough.
  const words = text.split(/(?= )/).map((word) => word.replace(' ', '▁'))
  // The id behind the last word; `<blk>` has the same place in the tokens at the end.
  const blank = words.length
  const durations = 2
  // A row has a score for each word, one for blank and then those for the durations.
  const size = blank + 1 + durations
  // After the last word nothing comes any more. The end of a row says to go on by one step.
  const next = Array.from({ length: blank + 1 }, (_, token) => (token === blank ? 0 : token + 1))
  // With "one two", blank is 2 and a row has 5 scores. The row of blank is 1,0,0,0,1: the first
  // word, one step on. The row of "one" points to 1, that of "two" to blank. Blank must not be fed
  // back after the last word, or the text would begin again.
  const rows = next.flatMap((token) => Array.from({ length: size }, (_, other) => (other === token || other === size - 1 ? 1 : 0)))
  const state: Shape = [1, 1, 4]
  // Frames go through as they are, so the sound decides only how many steps there are.
  const encoder = writeModel({
    inputs: [
      ['audio_signal', float, [1, 80, 'frames']],
      ['length', integer, [1]],
    ],
    outputs: [
      ['outputs', float, [1, 80, 'frames']],
      ['encoded_lengths', integer, [1]],
    ],
    constants: [],
    steps: [
      ['Identity', ['audio_signal'], ['outputs']],
      ['Identity', ['length'], ['encoded_lengths']],
    ],
    notes: {
      vocab_size: blank,
      normalize_type: 'per_feature',
      pred_rnn_layers: 1,
      pred_hidden: 4,
      subsampling_factor: 8,
      feat_dim: 80,
      url: 'test-tdt',
      model_type: 'EncDecRNNTBPEModel',
      version: 2,
    },
  })
  // Looks up the row of the last token and turns it from [1, 1, size] into [1, size, 1], the form
  // the joiner takes. The states are handed back untouched; all memory is in the token itself.
  const decoder = writeModel({
    inputs: [
      ['targets', smallInteger, [1, 1]],
      ['target_length', smallInteger, [1]],
      ['states.1', float, state],
      ['states.2', float, state],
    ],
    outputs: [
      ['outputs', float, [1, size, 1]],
      ['prednet_lengths', smallInteger, [1]],
      ['states', float, state],
      ['162', float, state],
    ],
    constants: [
      ['rows', [blank + 1, size], rows],
      ['shape', [3], [1, size, 1], integer],
    ],
    steps: [
      ['Gather', ['rows', 'targets'], ['row'], { axis: 0 }],
      ['Reshape', ['row', 'shape'], ['outputs']],
      ['Identity', ['target_length'], ['prednet_lengths']],
      ['Identity', ['states.1'], ['states']],
      ['Identity', ['states.2'], ['162']],
    ],
    notes: {},
  })
  // The decoder's row is already the answer; only its shape changes.
  const joiner = writeModel({
    inputs: [
      ['encoder_outputs', float, [1, 80, 1]],
      ['decoder_outputs', float, [1, size, 1]],
    ],
    outputs: [['outputs', float, [1, 1, 1, size]]],
    constants: [['shape', [4], [1, 1, 1, size], integer]],
    steps: [['Reshape', ['decoder_outputs', 'shape'], ['outputs']]],
    notes: {},
  })
  return { encoder, decoder, joiner, tokens: Buffer.from([...words, '<blk>'].map((token, id) => `${token} ${id}\n`).join('')) }
}

// ---- text to speech

const symbols = ['$', ';', ':', ',', '.', '!', '?', ' ']

/** Hums a tenth of a second for each letter of a word that it knows. With `voices` it has many of them. */
export function speakingModel(words: string[], voices: boolean): { model: Buffer; voices: Buffer; tokens: Buffer; lexicon: Buffer } {
  // Each letter once, in order of first appearance. Their ids start behind the eight symbols: of
  // "test", t is 8, e is 9 and s is 10.
  const letters = [...new Set(words.join(''))]
  const settings: Port[] = voices
    ? [
        ['style', float, [1, 4]],
        ['speed', float, [1]],
      ]
    : [
        ['x_length', integer, [1]],
        ['noise_scale', float, [1]],
        ['length_scale', float, [1]],
        ['noise_scale_w', float, [1]],
      ]
  // Both the notes and the size of the voices file rest on this number.
  const speakers = 54
  // Each id times 0.01 is one sample, and the whole row of samples is repeated 1600 times. Three
  // tokens 8, 9, 10 give 0.08, 0.09, 0.1 over and over: 4800 samples, or 0.3 seconds at 16,000 a
  // second. The cast comes first because `Mul` wants both sides of one type.
  const model = writeModel({
    inputs: [['x', integer, [1, 'length']], ...settings],
    outputs: [['y', float, voices ? ['samples'] : [1, 1, 'samples']]],
    constants: [
      ['scale', [1], [0.01]],
      ['shape', [voices ? 1 : 3], voices ? [-1] : [1, 1, -1], integer],
      ['repeats', [voices ? 1 : 3], voices ? [1600] : [1, 1, 1600], integer],
    ],
    steps: [
      ['Cast', ['x'], ['heights'], { to: float }],
      ['Mul', ['heights', 'scale'], ['quiet']],
      ['Reshape', ['quiet', 'shape'], ['wave']],
      ['Tile', ['wave', 'repeats'], ['y']],
    ],
    notes: {
      sample_rate: 16_000,
      language: 'English',
      comment: 'test',
      add_blank: 0,
      punctuation: symbols.slice(1).join(' ').trim(),
      voice: 'en-us',
      has_espeak: 1,
      ...(voices
        ? { model_type: 'kokoro', version: 2, style_dim: '510,1,4', n_speakers: speakers }
        : { model_type: 'vits', n_speakers: 0 }),
    },
  })
  // The voices hold 510 rows of 4 floats for each speaker, as `style_dim` says: 440,640 bytes. The
  // lexicon spells each word in letters that the tokens contain, as in "test t e s t".
  return {
    model,
    voices: Buffer.alloc(speakers * 510 * 4 * 4),
    tokens: Buffer.from([...symbols, ...letters].map((symbol, id) => `${symbol} ${id}\n`).join('')),
    lexicon: Buffer.from(words.map((word) => `${word} ${[...word].join(' ')}\n`).join('')),
  }
}
