/** Runs first in each worker thread of a client with replaced scripts. */
import { getEnvironmentData } from 'node:worker_threads'
import type { OverrideFile } from './manifest'
import { replaceModules } from './module-replacement'

replaceModules(getEnvironmentData('js-override') as unknown as OverrideFile[])
