/** Typed calls to the slides model, through the host's channel. */
import { host } from '../../page/setting.page'
import type { Change, ModelCalls, ModelMessage } from '../model'

export const callModel = <Message extends ModelMessage>(message: Message) =>
  host.callModel(message) as Promise<ModelCalls[Message['type']]['answer']>

export const onNews = (listener: (change: Change) => void) =>
  host.onModelNews(news => listener(news as Change))
