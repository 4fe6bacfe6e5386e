/**
 * The providers whose logo the server has at `/logos/<provider>.svg`, with its name in the icon set. The pages ask for no
 * others: a browser reports every missing image in its console.
 */
export const servedProviderLogos: ReadonlyMap<string, string> = new Map(Object.entries({
  alibaba: 'alibaba-cloud', 'amazon-bedrock': 'amazon', anthropic: 'anthropic', azure: 'microsoft', deepseek: 'deepseek',
  'github-copilot': 'copilot', 'github-models': 'github', gitlab: 'gitlab', google: 'gemini', 'google-vertex': 'google',
  'google-vertex-anthropic': 'google', llama: 'meta', mistral: 'mixtral', openai: 'openai', perplexity: 'perplexity',
  qwen: 'qwen-ai', v0: 'vercel', vercel: 'vercel', xai: 'grok-ai', zai: 'zhipu-ai', zhipuai: 'zhipu-ai',
}))
