/** Uploads an image with a program of the user's choice, which tells the image's address. */
import { execFile } from 'node:child_process'
import { rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, extname, join, resolve } from 'node:path'
import { promisify } from 'node:util'
import type { UploadRequest } from '../../common/records'
import { isImageFile } from '../filesystem'
import { handleMessage } from '../ipc'
import { parsePicgoOutput, resolvePicgoBinary } from './picgo'

/** Enough for a large picture on a slow line; what takes longer waits for an answer that never comes. */
const LONGEST_UPLOAD = 180_000

async function run(program: string, args: string[]): Promise<{ stdout: string; stderr: string }> {
  const running = promisify(execFile)(program, args, { timeout: LONGEST_UPLOAD })
  // Nobody can answer what it asks.
  running.child.stdin?.end()
  try {
    return await running
  } catch (error) {
    // What writes without end is ended as well, and has a code.
    if (!running.child.killed || Reflect.get(Object(error), 'code')) throw error
    throw new Error(`"${program}" did not end within ${LONGEST_UPLOAD / 60_000} minutes`, { cause: error })
  }
}

export function registerUploaderHandlers(): void {
  handleMessage('ov::uploader::upload', (_win, request) => uploadImage(request))
}

/** The address of the uploaded image. A path that leads to no image is answered as it is. */
async function uploadImage({ pathname, image, preferences }: UploadRequest): Promise<string> {
  if (typeof image !== 'string') return uploadFromBuffer(image, preferences)
  const path = resolve(pathname ? dirname(pathname) : '', image)
  return isImageFile(path) ? uploadFromPath(path, preferences) : image
}

async function uploadFromBuffer(
  { data, name }: { data: Uint8Array; name: string },
  preferences: UploadRequest['preferences'],
): Promise<string> {
  const path = await writeTemporary(data, extname(name))
  try {
    return await uploadFromPath(path, preferences)
  } finally {
    await rm(path, { force: true }).catch(() => {})
  }
}

/** Named by the time, or by a later one when another upload has that name. */
async function writeTemporary(data: Uint8Array, extension: string): Promise<string> {
  for (let time = Date.now(); ; time++) {
    const path = join(tmpdir(), time + extension)
    try {
      await writeFile(path, data, { flag: 'wx', mode: 0o600 })
      return path
    } catch (error) {
      if (!(error instanceof Error && 'code' in error && error.code === 'EEXIST')) throw error
    }
  }
}

async function uploadFromPath(path: string, preferences: UploadRequest['preferences']): Promise<string> {
  const { currentUploader, cliScript } = preferences
  if (currentUploader === 'picgo') return uploadByPicgo(path)
  if (currentUploader !== 'cliScript') throw new Error(`Unsupported uploader: ${currentUploader as string}`)
  const { stdout } = await run(cliScript, [path])
  return stdout.trim()
}

async function uploadByPicgo(path: string): Promise<string> {
  const picgo = await resolvePicgoBinary()
  if (!picgo) throw new Error('PicGo command not found in PATH')
  const [program, ...args] = picgo
  const { stdout, stderr } = await run(program, [...args, 'u', path])
  const output = stderr ? `${stdout}\n${stderr}` : stdout
  const address = parsePicgoOutput(output)
  if (!address) throw new Error(`PicGo upload error: cannot parse output\n${output.slice(0, 400)}`)
  return address
}
