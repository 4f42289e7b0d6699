/** The logger that the network-error page finds in its window. The bridge script takes the records from here. */
import { PAGE_LOG_EVENT, type PageLogger } from './page-objects'

const slsLogger: PageLogger = {
  log: record => {
    dispatchEvent(new CustomEvent(PAGE_LOG_EVENT, { detail: record }))
  },
}

Object.assign(window, { slsLogger })
