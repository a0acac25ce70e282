// i18n-ignore-file

/** Brands by the names that people give their providers, without spaces and punctuation. */
const names: Record<string, string> = {
  openai: 'openai chatgpt codex',
  anthropic: 'anthropic claude',
  google: 'google gemini googlegemini geminicodeassist',
  kimi: 'kimi moonshot',
  zhipu: '智谱glm zhipuglm zhipu glm',
  qwen: '通义千问 千问ai平台 qwen qwencloud',
  xai: 'xai grok',
  doubao: '豆包 doubao',
  ollama: 'ollama ollamacloud',
  mimo: 'xiaomimimo mimo',
  stepfun: 'stepfun 阶跃星辰',
  hunyuan: 'hunyuan 腾讯混元',
  qianfan: 'baiduqianfan 百度千帆 baiducloud',
  spark: 'astron spark 讯飞星火',
  ling: 'bailing ling',
  meta: 'metamodelapi meta',
  siliconflow: 'siliconflow siliconcloud',
  azure: 'microsoftfoundry azureai',
  cloudflare: 'cloudflareaigateway cloudflare',
  fireworks: 'fireworksai fireworks',
  novita: 'novitaai novita',
  vercel: 'vercelaigateway vercel',
  nebius: 'nebiustokenfactory nebius',
  workbuddy: 'workbuddy workbuddycn workbuddyai',
  compshare: 'compshare compsharecodingplan',
}

/** Brands that go by one name, which is also ours for them. */
const sameNames =
  'antigravity deepseek minimax volcengine lmstudio mistral openrouter opencode longcat githubcopilot kwaikat wenxin ' +
  'aihubmix atlascloud baseten commandcode deepinfra digitalocean groq huggingface modelscope nvidia ppio qiniu ' +
  'sambanova streamlake tencentcloud vllm 9527code aicodemirror aicodewith aicoding aicoming aigocode amux botcf ' +
  'buytoken byteplus ccsub clinepass crazyrouter cubence ditai haoai jiekouai llamacpp micu packycode rightcode ' +
  'runapi shengsuanyun soleapi sssaicode subrouter therouter vapi yylx'

/**
 * Each name in a brand's list becomes a key of its own, so `zhipu` is reached from four of them,
 * `glm` among them. A lookup must match a key exactly: lower case, with no spaces or punctuation.
 * A brand's own id is a key only where its list repeats it: `kimi` is one, while `qianfan` is not
 * and is found by `baiduqianfan`. Names are split at single spaces, so each joined piece of
 * `sameNames` but the last has to end in one, or two brands would melt into one key. On a
 * duplicate the later entry wins, which puts `sameNames` before `names`.
 */
export const providerKeys = new Map([
  ...Object.entries(names).flatMap(([brand, keys]) => keys.split(' ').map(key => [key, brand] as const)),
  ...sameNames.split(' ').map(name => [name, name] as const),
])

/** Brands by the domains of their interfaces, resellers first. */
export const providerHosts = Object.entries({
  llamacpp: '127.0.0.1',
  tokenfactory: 'tokenfactory.nebius.com',
  compshare: 'compshare.cn ucloud.cn',
  aihubmix: 'aihubmix.com',
  byteplus: 'byteplus.com bytepluses.com',
  packycode: 'packycode.com',
  shengsuanyun: 'shengsuanyun.com',
  openai: 'openai.com chatgpt.com',
  anthropic: 'anthropic.com claude.ai claude.com',
  google: 'googleapis.com google.com google.dev',
  deepseek: 'deepseek.com',
  kimi: 'moonshot.cn moonshot.ai kimi.com',
  zhipu: 'bigmodel.cn z.ai zhipuai.cn',
  qwen: 'dashscope.aliyuncs.com dashscope-intl.aliyuncs.com qwen.ai aliyuncs.com',
  minimax: 'minimax.io minimaxi.com minimax.chat',
  xai: 'x.ai',
  volcengine: 'volces.com volcengine.com volcengineapi.com',
  ollama: 'ollama.com ollama.ai',
  mistral: 'mistral.ai',
  openrouter: 'openrouter.ai',
  opencode: 'opencode.ai',
  mimo: 'xiaomimimo.com',
  stepfun: 'stepfun.com stepfun.ai',
  hunyuan: 'hunyuan.cloud.tencent.com hunyuan.tencentcloudapi.com',
  tencentcloud: 'tencentcloudapi.com cloud.tencent.com',
  qianfan: 'baidubce.com',
  spark: 'xf-yun.com xfyun.cn',
  longcat: 'longcat.chat',
  siliconflow: 'siliconflow.cn siliconflow.com',
  azure: 'openai.azure.com azure.com',
  githubcopilot: 'githubcopilot.com',
  cloudflare: 'cloudflare.com',
  fireworks: 'fireworks.ai',
  novita: 'novita.ai',
  vercel: 'ai-gateway.vercel.sh vercel.com',
  nebius: 'nebius.com nebius.ai',
  atlascloud: 'atlascloud.ai',
  baseten: 'baseten.co',
  deepinfra: 'deepinfra.com',
  digitalocean: 'digitalocean.com do-ai.run',
  groq: 'groq.com',
  huggingface: 'huggingface.co',
  modelscope: 'modelscope.cn',
  nvidia: 'nvidia.com',
  ppio: 'ppinfra.com ppio.com',
  qiniu: 'qnaigc.com qiniu.com',
  sambanova: 'sambanova.ai',
  streamlake: 'streamlake.com streamlakeapi.com',
}).flatMap(([brand, hosts]) => hosts.split(' ').map(host => [host, brand] as const))
