/** The catalogue of preset pets. Its one pet is also the default of the install channels that have one. */
import { createHash } from 'node:crypto'
import policies from '../../app/channel-policies.json' with { type: 'json' }
import deployment from '../../app/deployment.json' with { type: 'json' }
import { SAMPLE_PET, samplePetPackage } from '../pets/sample-pet.ts'
import { json, ranged, type Sandbox } from '../routes.ts'

const CATALOG_KEY = 'assistant_orvodesk_pet_config'
const PACKAGE_PLACE = `${deployment.downloadHosts[0]}/pets/${SAMPLE_PET.id}.zip`

export default function pets({ route, behaviour }: Sandbox) {
  // The pet is drawn only when somebody asks for the catalogue.
  behaviour.cloudConfig = { [CATALOG_KEY]: { toJSON: catalog }, ...behaviour.cloudConfig }

  route(`GET ${deployment.workHost}/api/pets/presets`, () =>
    json({ code: 0, msg: '', data: catalog().pet_config }),
  )
  route(`GET ${PACKAGE_PLACE}`, question =>
    ranged(question, samplePetPackage(), {
      'content-type': 'application/zip',
      'access-control-allow-origin': '*',
    }),
  )
}

function catalog() {
  const preset = {
    id: SAMPLE_PET.id,
    name: SAMPLE_PET.displayName,
    enabled: true,
    asset_version: '1',
    asset_checksum: `sha256:${createHash('sha256').update(samplePetPackage()).digest('hex')}`,
    asset_package_url: `https://${PACKAGE_PLACE}`,
  }
  const defaults = Object.entries(policies.channels)
    .filter(([, policy]) => policy.default_pet_enabled)
    .map(([channel]) => [channel, { enabled: true, catalog_id: preset.id }])
  return { default_pet_config: Object.fromEntries(defaults), pet_config: { preset_pets: [preset] } }
}
