/** What ties a form control to its label, description, unit, status and error. */
import FormControl from '@mui/material/FormControl'
import FormHelperText from '@mui/material/FormHelperText'
import FormLabel from '@mui/material/FormLabel'
import { type AriaAttributes, createContext, type ReactNode, useContext, useId } from 'react'

export * from './icon'

export type LdsSize = 'small' | 'medium' | 'large'

/** Given by a container that labels several controls at once. */
export interface FieldContextValue {
  labelId: string
  /** Ids of describing elements, separated by spaces. */
  describedBy?: string
  invalid: boolean
}

export const FieldContext = createContext<FieldContextValue | undefined>(undefined)

export interface FieldOptions {
  size?: LdsSize
  variant?: 'outlined' | 'plain'
  unit?: string
  error?: ReactNode
  status?: ReactNode
  saving?: boolean
}

export type FieldAria = Pick<
  AriaAttributes,
  'aria-label' | 'aria-labelledby' | 'aria-describedby' | 'aria-invalid' | 'aria-busy'
>

export const joinFieldIds = (...ids: (string | undefined)[]): string | undefined =>
  ids.filter(Boolean).join(' ') || undefined

/** The ARIA attributes of a control in the form appearance, and the id that its `FieldDetails` take. */
export function useField(options: FieldOptions & FieldAria) {
  const id = useId()
  const context = useContext(FieldContext)
  const { error, status, unit, saving } = options
  const ownLabel = options['aria-labelledby']
  return {
    id,
    attributes: {
      'aria-labelledby': ownLabel ?? (options['aria-label'] ? undefined : context?.labelId),
      'aria-describedby': joinFieldIds(
        options['aria-describedby'],
        context?.describedBy,
        error ? `${id}-error` : undefined,
        status ? `${id}-status` : undefined,
        unit ? `${id}-unit` : undefined,
      ),
      'aria-invalid': error || context?.invalid ? true : options['aria-invalid'],
      'aria-busy': saving ? true : options['aria-busy'],
    },
  }
}

/** The lines under a control in the form appearance; `id` comes from `useField`. */
export function FieldDetails({
  id,
  unit,
  error,
  status,
}: Pick<FieldOptions, 'unit' | 'error' | 'status'> & { id: string }) {
  return (
    <>
      {unit && (
        <FormHelperText
          component="span"
          disabled={false}
          error={false}
          id={`${id}-unit`}
          className="lds-form-unit"
        >
          {unit}
        </FormHelperText>
      )}
      {error && (
        <FormHelperText
          component="span"
          disabled={false}
          error
          id={`${id}-error`}
          role="alert"
          className="lds-field__error"
        >
          {error}
        </FormHelperText>
      )}
      {status && (
        <FormHelperText
          component="span"
          disabled={false}
          error={false}
          id={`${id}-status`}
          role="status"
        >
          {status}
        </FormHelperText>
      )}
    </>
  )
}

export interface FieldFrameProps {
  /** The id of the framed control. */
  id: string
  label?: ReactNode
  description?: ReactNode
  error?: ReactNode
  children: ReactNode
}

export function FieldFrame({ id, label, description, error, children }: FieldFrameProps) {
  const invalid = Boolean(error)
  return (
    <FormControl
      component="div"
      className="lds-field"
      error={invalid}
      data-lds-invalid={invalid ? 'true' : undefined}
    >
      {label != null && (
        <FormLabel
          htmlFor={id}
          className="lds-field__label"
          focused={false}
          error={false}
          disabled={false}
          required={false}
        >
          {label}
        </FormLabel>
      )}
      {children}
      {description && (
        <FormHelperText
          component="span"
          disabled={false}
          error={false}
          id={`${id}-description`}
          className="lds-field__description"
        >
          {description}
        </FormHelperText>
      )}
      {error && (
        <FormHelperText component="span" error id={`${id}-error`} className="lds-field__error">
          {error}
        </FormHelperText>
      )}
    </FormControl>
  )
}

/** The `aria-describedby` of a control inside a `FieldFrame`. */
export const describedBy = (
  id: string,
  description?: ReactNode,
  error?: ReactNode,
  supplied?: string,
): string | undefined =>
  joinFieldIds(
    supplied,
    description ? `${id}-description` : undefined,
    error ? `${id}-error` : undefined,
  )
