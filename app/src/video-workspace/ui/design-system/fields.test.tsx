import type { ReactElement } from 'react'
import { renderToStaticMarkup } from 'react-dom/server'
import { expect, test } from 'vitest'
import {
  describedBy,
  type FieldAria,
  FieldContext,
  FieldDetails,
  FieldFrame,
  type FieldOptions,
  Icon,
  useField,
} from './field-frame'

const render = (element: ReactElement) => renderToStaticMarkup(element)

function Control(props: FieldOptions & FieldAria) {
  const { id, attributes } = useField(props)
  return (
    <>
      <input data-id={id} aria-label={props['aria-label']} {...attributes} />
      <FieldDetails id={id} unit={props.unit} error={props.error} status={props.status} />
    </>
  )
}

/** The attributes of the first element, with the generated id written as "id". */
function attributesOf(markup: string) {
  const [, id] = /data-id="([^"]*)"/.exec(markup)!
  const [element] = /<input[^>]*>/.exec(markup)!
  const pairs = [...element.matchAll(/(aria-[a-z]+)="([^"]*)"/g)]
  return Object.fromEntries(pairs.map(([, name, value]) => [name, value!.replaceAll(id!, 'id')]))
}

test('a control is described by its own lines and by the field around it', () => {
  const lines = { error: '太大', status: '已保存', unit: 'px' }
  const markup = render(<Control {...lines} />)
  expect(attributesOf(markup)).toEqual({
    'aria-describedby': 'id-error id-status id-unit',
    'aria-invalid': 'true',
  })
  const [, id] = /data-id="([^"]*)"/.exec(markup)!
  for (const line of ['error', 'status', 'unit']) expect(markup).toContain(`id="${id}-${line}"`)

  const inside = (props: FieldOptions & FieldAria) =>
    attributesOf(
      render(
        <FieldContext.Provider value={{ labelId: 'label', describedBy: 'hint', invalid: false }}>
          <Control {...props} />
        </FieldContext.Provider>,
      ),
    )
  expect(inside({ saving: true, 'aria-describedby': 'own' })).toEqual({
    'aria-labelledby': 'label',
    'aria-describedby': 'own hint',
    'aria-busy': 'true',
  })
  expect(inside({ 'aria-label': '宽度' })).not.toHaveProperty('aria-labelledby')
  expect(attributesOf(render(<Control />))).toEqual({})
})

test('a frame shows an empty label but no missing one', () => {
  const frame = (label: string | null) =>
    render(
      <FieldFrame id="a" label={label} error="错">
        {null}
      </FieldFrame>,
    )
  expect(frame('')).toContain('for="a"')
  expect(frame(null)).not.toContain('<label')
  expect(frame(null)).toContain('data-lds-invalid="true"')
  expect(describedBy('a', '说明', '错误', 'own')).toBe('own a-description a-error')
  expect(describedBy('a')).toBeUndefined()
})

test('an icon has a name for assistive technology, or is hidden from it', () => {
  expect(render(<Icon name="send-up" label="发送" />)).toMatch(
    /^<span role="img" aria-label="发送"/,
  )
  expect(render(<Icon name="send-up" />)).toMatch(/^<span aria-hidden="true"/)
  expect(() => render(<Icon />)).toThrow('LDS Icon requires a catalog name or an SVG child')
})
