/** Hands the windows' requests to the pet's half of the controller, which joins later than the windows are made. */
import type { PetCallbacks } from '../contracts'
import { refusal } from '../records'

export function petCallbacks(pets: () => PetCallbacks | undefined): PetCallbacks {
  return {
    onPetImage: () => pets()?.onPetImage(),
    onPetCollapse: () => pets()?.onPetCollapse() ?? refusal('DISABLED'),
    onPetRestoreBall: () => pets()?.onPetRestoreBall() ?? refusal('DISABLED'),
    onPetOpenTask: identity => pets()?.onPetOpenTask(identity),
    onPetDismissTask: identity => pets()?.onPetDismissTask(identity),
    onPetDismissTasks: request => pets()?.onPetDismissTasks(request),
    onPetActivityMode: request => pets()?.onPetActivityMode(request),
    onPetPublisherGone: senderId => pets()?.onPetPublisherGone(senderId),
  }
}
