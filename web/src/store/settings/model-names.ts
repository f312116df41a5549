import type { ServiceKind } from '../../api/settings'
import { namedService } from './sound'

const oneOf = (...patterns: string[]) => new RegExp(patterns.join('|'))

/** Numbers for texts, lines that stay open, music, solid shapes: nothing here orders these. */
const unusable = oneOf(
  'embed|rerank|moderation|(?<![a-z])(?:bge|gte|m3e)-',
  'realtime|gemini-live|flash-live|native-audio',
  'music|suno|lyria|3d',
)

/** The server knows the series of most films by their names; these tell all others. */
const films = oneOf(
  'video|(?<![a-z])(?:t|i|ti|r|s|v)2v(?![a-z])',
  'seedance|gemini-omni|ltx|mochi|higgsfield|skyreels|omnihuman|nova-reel',
)

/** What makes pictures in families that talk otherwise. */
const pictures = /image|imagine|edit|dall-?e|banana|canvas|seedream|irag|janus/

/** Families that talk, and words that only those who talk have in their names. */
const talkers = oneOf(
  `(?<![a-z])(?:${[
    '(?:chat)?gpt|o\\d|codex|computer-use|davinci|babbage',
    'claude|gemini|gemma|learnlm|grok|command-|sonar|phi-|nova-|nemotron',
    '(?:code)?llama|\\w+stral|[mp]ixtral',
    'deepseek|qwen|qwq|qvq|kimi|moonshot|(?:chat|char)?glm|codegeex|ernie|hunyuan|hy\\d|spark|baichuan|intern',
    'doubao|skylark|seed-|minimax-(?:m\\d|text)|abab|step-r?\\d(?!x)|yi-|ling-|ring-|mimo|longcat|kat-',
  ].join('|')})`,
  'chat|instruct|thinking|reason|coder',
)

/** What a model makes, going by its name at a gateway; undefined for what the program has no use for. */
export function namedKind(upstreamId: string): ServiceKind | undefined {
  const name = upstreamId.toLowerCase().split('/').at(-1) ?? ''
  if (unusable.test(name)) return undefined
  if (films.test(name)) return 'video'
  if (namedService(name)) return 'audio'
  return talkers.test(name) && !pictures.test(name) ? 'chat' : 'image'
}
