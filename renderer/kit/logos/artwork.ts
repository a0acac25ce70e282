import aihubmix from '@lobehub/icons-static-svg/icons/aihubmix-color.svg?raw'
import ling from '@lobehub/icons-static-svg/icons/antgroup-color.svg?raw'
import antigravity from '@lobehub/icons-static-svg/icons/antigravity-color.svg?raw'
import atlascloud from '@lobehub/icons-static-svg/icons/atlascloud.svg?raw'
import azure from '@lobehub/icons-static-svg/icons/azureai-color.svg?raw'
import qianfan from '@lobehub/icons-static-svg/icons/baiducloud-color.svg?raw'
import baseten from '@lobehub/icons-static-svg/icons/baseten.svg?raw'
import anthropic from '@lobehub/icons-static-svg/icons/claude-color.svg?raw'
import claudeCode from '@lobehub/icons-static-svg/icons/claudecode-color.svg?raw'
import clinepass from '@lobehub/icons-static-svg/icons/cline.svg?raw'
import cloudflare from '@lobehub/icons-static-svg/icons/cloudflare-color.svg?raw'
import codex from '@lobehub/icons-static-svg/icons/codex-color.svg?raw'
import commandcode from '@lobehub/icons-static-svg/icons/commandcode.svg?raw'
import deepinfra from '@lobehub/icons-static-svg/icons/deepinfra-color.svg?raw'
import deepseek from '@lobehub/icons-static-svg/icons/deepseek-color.svg?raw'
import digitalocean from '@lobehub/icons-static-svg/icons/digitalocean.svg?raw'
import doubao from '@lobehub/icons-static-svg/icons/doubao-color.svg?raw'
import fireworks from '@lobehub/icons-static-svg/icons/fireworks-color.svg?raw'
import geminiCli from '@lobehub/icons-static-svg/icons/geminicli-color.svg?raw'
import githubcopilot from '@lobehub/icons-static-svg/icons/githubcopilot.svg?raw'
import google from '@lobehub/icons-static-svg/icons/google-color.svg?raw'
import groq from '@lobehub/icons-static-svg/icons/groq.svg?raw'
import hermes from '@lobehub/icons-static-svg/icons/hermesagent.svg?raw'
import huggingface from '@lobehub/icons-static-svg/icons/huggingface-color.svg?raw'
import hunyuan from '@lobehub/icons-static-svg/icons/hunyuan-color.svg?raw'
import kimi from '@lobehub/icons-static-svg/icons/kimi.svg?raw'
import kwaikat from '@lobehub/icons-static-svg/icons/kwaikat.svg?raw'
import lmstudio from '@lobehub/icons-static-svg/icons/lmstudio.svg?raw'
import longcat from '@lobehub/icons-static-svg/icons/longcat-color.svg?raw'
import meta from '@lobehub/icons-static-svg/icons/meta-color.svg?raw'
import minimax from '@lobehub/icons-static-svg/icons/minimax-color.svg?raw'
import mistral from '@lobehub/icons-static-svg/icons/mistral-color.svg?raw'
import modelscope from '@lobehub/icons-static-svg/icons/modelscope-color.svg?raw'
import nebius from '@lobehub/icons-static-svg/icons/nebius.svg?raw'
import novita from '@lobehub/icons-static-svg/icons/novita-color.svg?raw'
import nvidia from '@lobehub/icons-static-svg/icons/nvidia-color.svg?raw'
import ollama from '@lobehub/icons-static-svg/icons/ollama.svg?raw'
import openai from '@lobehub/icons-static-svg/icons/openai.svg?raw'
import openclaw from '@lobehub/icons-static-svg/icons/openclaw-color.svg?raw'
import opencode from '@lobehub/icons-static-svg/icons/opencode.svg?raw'
import openrouter from '@lobehub/icons-static-svg/icons/openrouter-color.svg?raw'
import pi from '@lobehub/icons-static-svg/icons/pi.svg?raw'
import ppio from '@lobehub/icons-static-svg/icons/ppio-color.svg?raw'
import qiniu from '@lobehub/icons-static-svg/icons/qiniu-color.svg?raw'
import qwen from '@lobehub/icons-static-svg/icons/qwen-color.svg?raw'
import sambanova from '@lobehub/icons-static-svg/icons/sambanova-color.svg?raw'
import siliconflow from '@lobehub/icons-static-svg/icons/siliconcloud-color.svg?raw'
import spark from '@lobehub/icons-static-svg/icons/spark-color.svg?raw'
import stepfun from '@lobehub/icons-static-svg/icons/stepfun-color.svg?raw'
import streamlake from '@lobehub/icons-static-svg/icons/streamlake-color.svg?raw'
import tencentcloud from '@lobehub/icons-static-svg/icons/tencentcloud-color.svg?raw'
import vercel from '@lobehub/icons-static-svg/icons/vercel.svg?raw'
import vllm from '@lobehub/icons-static-svg/icons/vllm-color.svg?raw'
import volcengine from '@lobehub/icons-static-svg/icons/volcengine-color.svg?raw'
import wenxin from '@lobehub/icons-static-svg/icons/wenxin-color.svg?raw'
import xai from '@lobehub/icons-static-svg/icons/xai.svg?raw'
import mimo from '@lobehub/icons-static-svg/icons/xiaomimimo.svg?raw'
import zhipu from '@lobehub/icons-static-svg/icons/zhipu-color.svg?raw'

/** The brands' own marks, as SVG markup. */
export const artwork = {
  aihubmix,
  anthropic,
  antigravity,
  atlascloud,
  azure,
  baseten,
  claudeCode,
  clinepass,
  cloudflare,
  codex,
  commandcode,
  deepinfra,
  deepseek,
  digitalocean,
  doubao,
  fireworks,
  geminiCli,
  githubcopilot,
  google,
  groq,
  hermes,
  huggingface,
  hunyuan,
  kimi,
  kwaikat,
  ling,
  lmstudio,
  longcat,
  meta,
  mimo,
  minimax,
  mistral,
  modelscope,
  nebius,
  novita,
  nvidia,
  ollama,
  openai,
  openclaw,
  opencode,
  openrouter,
  pi,
  ppio,
  qianfan,
  qiniu,
  qwen,
  sambanova,
  siliconflow,
  spark,
  stepfun,
  streamlake,
  tencentcloud,
  vercel,
  vllm,
  volcengine,
  wenxin,
  xai,
  zhipu,
}
