/** Names in the icon set of the interface. */
const commonLogos = {
  alibaba: 'alibaba-cloud',
  'amazon-bedrock': 'amazon',
  anthropic: 'anthropic',
  azure: 'microsoft',
  deepseek: 'deepseek',
  'github-copilot': 'copilot',
  'github-models': 'github',
  gitlab: 'gitlab',
  google: 'gemini',
  'google-vertex': 'google',
  'google-vertex-anthropic': 'google',
  llama: 'meta',
  mistral: 'mixtral',
  openai: 'openai',
  perplexity: 'perplexity',
  qwen: 'qwen-ai',
  v0: 'vercel',
  vercel: 'vercel',
  xai: 'grok-ai',
  zai: 'zhipu-ai',
  zhipuai: 'zhipu-ai',
}

/** Names in a set that has only makers and sellers of models. */
const modelLogos = {
  '302ai': 'ai302',
  aihubmix: 'aihubmix',
  'alibaba-cn': 'alibabacloud',
  'azure-cognitive-services': 'azureai',
  baseten: 'baseten',
  cerebras: 'cerebras',
  chutes: 'chutes',
  cline: 'cline',
  'cloudflare-ai-gateway': 'cloudflare',
  'cloudflare-workers-ai': 'workersai',
  cohere: 'cohere',
  deepinfra: 'deepinfra',
  'fireworks-ai': 'fireworks',
  friendli: 'friendli',
  groq: 'groq',
  huggingface: 'huggingface',
  inception: 'inception',
  inference: 'inference',
  'io-net': 'ionet',
  'kimi-for-coding': 'kimi',
  lmstudio: 'lmstudio',
  minimax: 'minimax',
  'minimax-cn': 'minimax',
  modelscope: 'modelscope',
  moonshotai: 'moonshot',
  'moonshotai-cn': 'moonshot',
  morph: 'morph',
  nebius: 'nebius',
  'novita-ai': 'novita',
  nvidia: 'nvidia',
  ollama: 'ollama',
  opencode: 'opencode',
  'opencode-go': 'opencode',
  openrouter: 'openrouter',
  poe: 'poe',
  replicate: 'replicate',
  sambanova: 'sambanova',
  siliconflow: 'siliconcloud',
  'siliconflow-cn': 'siliconcloud',
  stepfun: 'stepfun',
  submodel: 'submodel',
  togetherai: 'together',
  upstage: 'upstage',
  venice: 'venice',
  wandb: 'wandb',
  xiaomi: 'xiaomimimo',
  'zai-coding-plan': 'zai',
  zenmux: 'zenmux',
  'zhipuai-coding-plan': 'zhipu',
}

const filesOf = (names: Record<string, string>, fileOf: (name: string) => string) => {
  return Object.entries(names).map(([id, name]) => [id, fileOf(name)] as const)
}

/**
 * The providers whose logo the server has at `/logos/<provider>.svg`, with its file in an installed package. The pages ask for no
 * others: a browser reports every missing image in its console.
 */
export const servedProviderLogos: ReadonlyMap<string, string> = new Map([
  ...filesOf(commonLogos, (name) => `remixicon/icons/Logos/${name}-fill.svg`),
  ...filesOf(modelLogos, (name) => `@lobehub/icons-static-svg/icons/${name}.svg`),
])
