/*
 * Checks the line that is made of an error, and the code, kind and retry flag that each builder
 * sets.
 */
import { expect, test } from 'vitest'
import { FdmError, fdmErrorDetail, fdmErrorFromGraphql, fdmNetworkError, fdmTimeoutError } from './fdm-error'

/**
 * Builds extensions with nothing but `data`, so code, category and display fall back to their
 * defaults.
 */
const place = (field: string, subcode?: string) => ({
  data: [
    { name: 'INPUT_FIELD_NAME', value: field },
    ...(subcode ? [{ name: 'SUBCODE', value: subcode }] : []),
  ],
})

// The second of the three entries repeats the first message and names no field, so it adds nothing
// to the line.
test.each([
  [new Error('no route'), 'no route'],
  [undefined, 'FDM error'],
  [new FdmError('Configuration FDM incomplète : url, posId'), 'Configuration FDM incomplète : url, posId'],
  [
    fdmErrorFromGraphql([{ message: 'Bad value', extensions: place('vatNo', 'V12') }]),
    'Bad value [vatNo · V12]',
  ],
  [
    fdmErrorFromGraphql([
      { message: 'Bad value', extensions: place('vatNo') },
      { message: 'Bad value' },
      { message: 'Too long', extensions: place('posId') },
    ]),
    'Bad value [vatNo] ; Too long [posId]',
  ],
])('one line says what the module refused: %s', (error, line) => {
  expect(fdmErrorDetail(error)).toBe(line)
})

// An empty list still makes an error. The retry flag follows the code for GraphQL answers: a
// failed clock sync may be asked again, a full buffer may not.
test.each([
  [fdmErrorFromGraphql([{ message: 'x' }]), 'UNDEFINED_ERROR', 'graphql', false],
  [fdmErrorFromGraphql([]), 'UNDEFINED_ERROR', 'graphql', false],
  [fdmErrorFromGraphql([{ extensions: { code: 'RTC_SYNC_FAILED' } }]), 'RTC_SYNC_FAILED', 'graphql', true],
  [fdmErrorFromGraphql([{ extensions: { code: 'BUFFER_FULL' } }]), 'BUFFER_FULL', 'graphql', false],
  [fdmNetworkError(new Error('ECONNREFUSED')), 'TRANSACTION_UPLOAD_FAILED', 'network', true],
  [fdmTimeoutError(5000), 'TRANSACTION_UPLOAD_FAILED', 'timeout', true],
])('%s tells whether asking again can help', (error, code, kind, retryable) => {
  expect(error).toMatchObject({ code, kind, retryable })
})
