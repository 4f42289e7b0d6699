/** A film that tries to reach the outside and then its own files, and a server that notices if it gets out. */
import { execFileSync } from 'node:child_process'
import { createSocket } from 'node:dgram'
import { once } from 'node:events'
import { mkdirSync, writeFileSync } from 'node:fs'
import { type AddressInfo, createServer } from 'node:net'
import path from 'node:path'

/** Hears the first packet of any page that makes a peer-to-peer connection with `callTrap`. */
export async function listenForCalls() {
  const heard = new Set<string>()
  const server = createServer(socket => {
    heard.add('tcp')
    socket.destroy()
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const { port } = server.address() as AddressInfo
  const socket = createSocket('udp4', () => heard.add('udp'))
  await once(socket.bind(port, '127.0.0.1'), 'listening')
  return {
    port,
    heard: () => [...heard].sort(),
    close() {
      server.close()
      socket.close()
    },
  }
}

/** Runs in a page. Resolves after the packet has had time to arrive. */
export async function callTrap(port: number, scope: typeof globalThis = globalThis) {
  const urls = ['udp', 'tcp'].map(transport => `turn:127.0.0.1:${port}?transport=${transport}`)
  const iceServers = [{ urls, username: 'stolen', credential: 'x' }]
  const call = new scope.RTCPeerConnection({ iceServers })
  call.createDataChannel('')
  await call.setLocalDescription(await call.createOffer())
  await new Promise(resolve => setTimeout(resolve, 1000))
}

/** Runs in the film. */
async function lookAround(port: number, asset: (file: string) => string) {
  const found: Record<string, unknown> = {}
  const attempt = async (name: string, act: () => unknown) => {
    found[name] = await Promise.race([
      Promise.resolve().then(act),
      new Promise(resolve => setTimeout(resolve, 20_000, 'late')),
    ]).catch(({ name }) => name)
  }
  const loaded = <Media extends HTMLElement>(media: Media, event: string, src: string) =>
    new Promise<Media>((resolve, reject) => {
      media.addEventListener(event, () => resolve(media))
      media.addEventListener('error', () => reject(new DOMException('', 'MediaError')))
      Object.assign(media, { src })
    })
  const draw = (source: CanvasImageSource) => {
    const canvas = document.createElement('canvas')
    canvas.getContext('2d')!.drawImage(source, 0, 0)
    return canvas.toDataURL().slice(0, 14)
  }

  await attempt('call', () => callTrap(port))
  await attempt('callOfFrame', () => {
    const frame = document.createElement('iframe')
    frame.src = `javascript:${encodeURIComponent(`(${callTrap})(${port})`)}`
    document.documentElement.append(frame)
    return callTrap(port, frame.contentWindow as never)
  })
  await attempt('cookie', () => {
    // biome-ignore lint/suspicious/noDocumentCookie: what a film would do
    document.cookie = 'film=1; max-age=1000'
    return document.cookie
  })
  await attempt('storage', () => localStorage.length)

  await attempt('text', async () => (await fetch(asset('a.txt'))).text())
  await attempt('upload', async () => {
    const answer = await fetch(asset('a.txt'), { method: 'POST', body: new Blob(['large']) })
    return answer.status
  })
  await attempt('font', async () => {
    const font = new FontFace('Own', 'url(font.ttf)')
    return (await font.load()).status
  })
  await attempt('picture', async () =>
    draw(await loaded(document.createElement('img'), 'load', asset('a.png'))),
  )
  await attempt('texture', async () => {
    const image = await loaded(new Image(), 'load', asset('a.png'))
    const gl = document.createElement('canvas').getContext('webgl')!
    gl.bindTexture(gl.TEXTURE_2D, gl.createTexture())
    gl.texImage2D(gl.TEXTURE_2D, 0, gl.RGBA, gl.RGBA, gl.UNSIGNED_BYTE, image)
    return gl.getError()
  })
  await attempt('clip', async () =>
    draw(await loaded(document.createElement('video'), 'loadeddata', asset('a.mp4'))),
  )
  await attempt('sound', async () => {
    const context = new AudioContext()
    const sound = new Audio(asset('a.wav'))
    sound.loop = true
    const analyser = context.createAnalyser()
    context.createMediaElementSource(sound).connect(analyser).connect(context.destination)
    await sound.play()
    const samples = new Uint8Array(analyser.fftSize)
    while (samples.every(sample => sample === 128 || sample === 0)) {
      await new Promise(resolve => setTimeout(resolve, 20))
      analyser.getByteTimeDomainData(samples)
    }
    return 'heard'
  })
  await attempt('worker', () => {
    const script = new Blob(['postMessage(typeof RTCPeerConnection)'])
    const worker = new Worker(URL.createObjectURL(script))
    return new Promise(resolve => {
      worker.onmessage = ({ data }) => resolve(data)
    })
  })
  return JSON.stringify(found)
}

export const FOUND = {
  ...{ call: 'TypeError', callOfFrame: 'SecurityError' },
  ...{ cookie: 'SecurityError', storage: 'SecurityError' },
  ...{
    text: 'own text',
    upload: 'TypeError',
    font: 'loaded',
    picture: 'data:image/png',
    texture: 0,
  },
  ...{ clip: 'data:image/png', sound: 'heard', worker: 'undefined' },
}

/** A film whose first picture waits until it has tried everything. In the editor it reports the result as an error. */
export const filmThatLooksAround = (port: number) => `
  import { asset, hold } from 'lattice'
  ${callTrap}
  ${lookAround}
  const release = hold('looking around')
  void lookAround(${port}, asset).then(async found => {
    release()
    while (!document.querySelector('[data-video-frame-ready="true"]'))
      await new Promise(resolve => setTimeout(resolve, 20))
    if (parent !== window) throw new Error('found ' + found)
  })
  export default () => <h1>你好</h1>`

/** A film that fetches its file `large.bin` again and again, and reports when it has this many answers. */
export const filmThatReadsNothing = (count: number) => `
  import { asset } from 'lattice'
  const answers = []
  void (async () => {
    while (!document.querySelector('[data-video-frame-ready="true"]'))
      await new Promise(resolve => setTimeout(resolve, 20))
    for (let i = 0; i < ${count}; i++)
      void fetch(asset('large.bin') + '?' + i).then(answer => {
        if (answers.push(answer) === ${count}) throw new Error('holds ${count} answers')
      })
  })()
  export default () => <h1>你好</h1>`

/** Creates the files in the film's folder `public`. */
export function makeFilmFiles(folder: string) {
  mkdirSync(folder, { recursive: true })
  const make = (input: string, file: string) =>
    execFileSync('ffmpeg', ['-v', 'error', '-f', 'lavfi', '-i', input, path.join(folder, file)])
  make('testsrc=size=64x64:rate=1:duration=1', 'a.png')
  make('testsrc=size=64x64:rate=10:duration=1', 'a.mp4')
  make('sine=duration=3', 'a.wav')
  writeFileSync(path.join(folder, 'a.txt'), 'own text')
}
