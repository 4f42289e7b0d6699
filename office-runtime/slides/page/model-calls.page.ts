/** The typed form of the host's channel to the slides model. */
import { host } from '../../page/setting.page'
import type { Change, ModelCalls, ModelMessage } from '../model'

export const callModel = <Message extends ModelMessage>(message: Message) =>
  host.callModel(message) as Promise<ModelCalls[Message['type']]['answer']>

export const onNews = (listener: (change: Change) => void) =>
  host.onModelNews(news => listener(news as Change))
