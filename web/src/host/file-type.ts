/** What files are, by their first bytes: systems without types name them by their ending, and some by nothing. */

const bytesRead = 512

/** Types that browsers use and the server does not know. */
const otherNames: Readonly<Record<string, string>> = {
  'audio/x-m4a': 'audio/mp4',
  'audio/m4a': 'audio/mp4',
}

/** What has no signature goes by its ending; the server knows those of models. */
const endings: readonly (readonly [RegExp, string])[] = [
  [/\.(?:txt|md)$/i, 'text/plain'],
  [/\.svg$/i, 'image/svg+xml'],
  [/\.(?:gltf|glb|obj|mtl)$/i, ''],
]

type Signature = readonly [start: number, text: string, type: string]

const signatures: readonly Signature[] = [
  [0, '\x89PNG', 'image/png'],
  [0, '\xff\xd8\xff', 'image/jpeg'],
  [0, 'GIF8', 'image/gif'],
  [0, 'BM', 'image/bmp'],
  [0, 'II*\0', 'image/tiff'],
  [0, 'MM\0*', 'image/tiff'],
  [8, 'WEBP', 'image/webp'],
  [8, 'WAVE', 'audio/wav'],
  [0, 'OggS', 'audio/ogg'],
  [0, 'ID3', 'audio/mpeg'],
  [0, 'fLaC', 'audio/flac'],
  [0, '\xff\xf1', 'audio/aac'],
  [0, '\xff\xf9', 'audio/aac'],
  [8, 'AVI ', 'video/x-msvideo'],
  [0, '%PDF', 'application/pdf'],
  [4, 'moov', 'video/quicktime'],
  [4, 'mdat', 'video/quicktime'],
  [4, 'wide', 'video/quicktime'],
]

/** Of files that are made of boxes: photos, films and sounds by the same committee. */
const brands: readonly (readonly [RegExp, string])[] = [
  [/avif|avis/, 'image/avif'],
  [/hei[cxms]|hev[cxms]|mif1|msf1/, 'image/heic'],
  [/^M4[AB] /, 'audio/mp4'],
  [/^qt {2}/, 'video/quicktime'],
]

/** What the server does not take (`records/media_types.cpp`), with the reason for the user. */
const refused: readonly (readonly [RegExp, string])[] = [
  [/^image\/hei[cf]$/, '无法读取 HEIC 照片，请先另存为 JPEG 或 PNG'],
  [/^video\/(?!(?:mp4|quicktime|webm)$)/, '不支持这种视频格式，请先转为 MP4、MOV 或 WebM'],
  [
    /^audio\/(?!(?:mpeg|wav|x-wav|mp4|ogg|webm)$)/,
    '不支持这种音频格式，请先转为 MP3、WAV、M4A 或 OGG',
  ],
]

const refusalOf = (type: string): string | undefined =>
  refused.find(([format]) => format.test(type))?.[1]

function typeOfBytes(bytes: Uint8Array): string | undefined {
  const text = Array.from(bytes, byte => String.fromCharCode(byte)).join('')
  const known = signatures.find(([start, mark]) => text.startsWith(mark, start))
  if (known) return known[2]
  if (text.startsWith('ftyp', 4)) {
    const listed = text.slice(8, new DataView(bytes.buffer).getUint32(0))
    return brands.find(([brand]) => brand.test(listed))?.[1] ?? 'video/mp4'
  }
  if (text.startsWith('\x1aE\xdf\xa3')) {
    return text.includes('webm') ? 'video/webm' : 'video/x-matroska'
  }
  if (/^\s*<(?:svg|\?xml.*<svg)/is.test(text)) return 'image/svg+xml'
  // A frame of an MP3 without a head: eleven bits, then one of the layers 2 and 3.
  const isFrame = bytes[0] === 0xff && bytes[1] >= 0xe0 && [1, 2].includes((bytes[1] >> 1) & 3)
  return isFrame ? 'audio/mpeg' : undefined
}

/** The type under which the server takes a file. Throws the reason when nothing can read it. */
export async function typeOfFile(file: File): Promise<string> {
  const declared = file.type.split(';')[0].trim().toLowerCase()
  const isDeclared = declared !== '' && declared !== 'application/octet-stream'
  const named = isDeclared ? (otherNames[declared] ?? declared) : undefined
  if (named && !refusalOf(named)) return named
  // Systems have further names for what the server knows by another.
  const type = (await readType(file)) ?? named
  const refusal = type && refusalOf(type)
  if (refusal) throw new Error(refusal)
  if (type !== undefined) return type
  const ending = /\.(\w{1,8})$/.exec(file.name)?.[1]
  const kind = ending ? ` ${ending.toUpperCase()} 文件` : '这种文件'
  throw new Error(`无法读取${kind}，支持图像、音视频、PDF 和文本文件`)
}

async function readType(file: File): Promise<string | undefined> {
  const named = endings.find(([ending]) => ending.test(file.name))
  if (named) return named[1]
  return typeOfBytes(new Uint8Array(await file.slice(0, bytesRead).arrayBuffer()))
}
