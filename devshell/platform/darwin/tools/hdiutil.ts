/** hdiutil: `info` lists the machine's "disk-images", the paths of those that are mounted. */
import type { Machine, ToolAnswer } from '../../machine.ts'

export default function hdiutil([verb]: string[], machine: Machine): ToolAnswer {
  if (verb !== 'info') return { code: 1, stderr: `hdiutil: ${verb}: verb not recognized\n` }
  const images = machine
    .read<string[]>('disk-images', [])
    .map(image => `${'='.repeat(48)}\nimage-path      : ${image}\nwriteable       : false\n`)
  return { stdout: `framework       : 671.140.2\n${images.join('')}` }
}
