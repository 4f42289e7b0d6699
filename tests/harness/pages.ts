/** A frame of the running client. It is searched again for every step, so it can be used across reloads. */
import type { MainProcess } from './main-process.ts'
import { until } from './until.ts'

export type Evaluate = <Argument, Value>(
  run: (electron: MainProcess, argument: Argument) => Value,
  argument?: Argument,
) => Promise<Awaited<Value>>

export type Page = ReturnType<typeof createPage>

export function createPage(evaluate: Evaluate, ended: Promise<unknown>, address?: RegExp) {
  const execute = (code: string) =>
    evaluate(
      ({ findFrame }, { address, code }) => {
        const frame = findFrame(address)
        if (!frame) throw new Error(`No frame shows ${address ?? 'the main window'}`)
        // A script may never answer when its document goes meanwhile.
        const { routingId } = frame
        const gone = Promise.withResolvers<never>()
        const watch = setInterval(() => {
          if (frame.isDestroyed() || frame.routingId !== routingId)
            gone.reject(new Error('The document has gone'))
        }, 100)
        const answer = frame.executeJavaScript(code, true)
        return Promise.race([answer, gone.promise]).finally(() => clearInterval(watch))
      },
      { address, code },
    )

  /** Runs in the page's own world. A function goes over as text, its argument as JSON. */
  function run<Value, Argument = undefined>(
    code: string | ((argument: Argument) => Value),
    argument?: Argument,
  ) {
    const text = typeof code === 'string' ? code : `(${code})(${JSON.stringify(argument)})`
    return execute(text) as Promise<Awaited<Value>>
  }

  /** Repeats the code, also after navigations, until its result is truthy. */
  function waitFor<Value, Argument = undefined>(
    code: string | ((argument: Argument) => Value),
    argument?: Argument,
  ) {
    const description = `${code} with ${JSON.stringify(argument)} in ${address ?? 'the main window'}`
    return until(description, () => run(code, argument), ended)
  }

  return {
    run,
    waitFor,

    /** Sends an AppCmd. An answer in JSON is parsed. */
    // biome-ignore lint/suspicious/noExplicitAny: each command has an answer of its own
    async command<Answer = any>(name: string, input: unknown = ''): Promise<Answer> {
      const text = typeof input === 'string' ? input : JSON.stringify(input)
      const [status, answer] = await run<[number, string]>(`new Promise(resolve =>
        external.AppCmd('', '', ${JSON.stringify(name)}, ${JSON.stringify(text)}, '', (...all) => resolve(all)))`)
      if (status !== 0) throw new Error(`${name} ended with status ${status}: ${answer}`)
      try {
        return JSON.parse(answer)
      } catch {
        return answer as Answer
      }
    },

    /** Clicks by script once the element exists, so it also works in a hidden window. `user.click` uses the mouse. */
    async click(selector: string) {
      await waitFor(selector => !!document.querySelector(selector), selector)
      await run(selector => document.querySelector<HTMLElement>(selector)!.click(), selector)
    },

    /** Null when there is no such element. */
    text: (selector: string) =>
      run(selector => document.querySelector(selector)?.textContent ?? null, selector),
  }
}
