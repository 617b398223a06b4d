interface Rules {
  /** The module's mutation. */
  field: string
  /** The type that the mutation takes. */
  input: string
  /** Under which letter the module counts the event; training has "T" for all of them. */
  label: string
  /** What the journal notes as the event's amount. */
  amount?: 'transaction' | 'financials'
}

/** Every act that the module signs. Client, simulator, journal and reports read this one table. */
export const OPERATIONS = {
  SALE: { field: 'signSale', input: 'SaleInput', label: 'N', amount: 'transaction' },
  INVOICE: { field: 'signInvoice', input: 'InvoiceInput', label: 'I' },
  WORK_IN: { field: 'signWorkIn', input: 'WorkInOutInput', label: 'S' },
  WORK_OUT: { field: 'signWorkOut', input: 'WorkInOutInput', label: 'S' },
  COST_CENTER_CHANGE: { field: 'signCostCenterChange', input: 'CostCenterChangeInput', label: 'P' },
  ORDER: { field: 'signOrder', input: 'OrderInput', label: 'P', amount: 'transaction' },
  PRE_BILL: { field: 'signPreBill', input: 'PreBillInput', label: 'P', amount: 'transaction' },
  MONEY_IN_OUT: { field: 'signMoneyInOut', input: 'MoneyInOutInput', label: 'F', amount: 'financials' },
  DRAWER_OPEN: { field: 'signDrawerOpen', input: 'DrawerOpenInput', label: 'F' },
  PAYMENT_CORRECTION: {
    field: 'signPaymentCorrection',
    input: 'PaymentCorrectionInput',
    label: 'F',
    amount: 'financials',
  },
  REPORT_TURNOVER_X: { field: 'signReportTurnoverX', input: 'ReportTurnoverXInput', label: 'R' },
  REPORT_TURNOVER_Z: { field: 'signReportTurnoverZ', input: 'ReportTurnoverZInput', label: 'R' },
  REPORT_USER_X: { field: 'signReportUserX', input: 'ReportUserXInput', label: 'R' },
  REPORT_USER_Z: { field: 'signReportUserZ', input: 'ReportUserZInput', label: 'R' },
  COPY: { field: 'signCopy', input: 'CopyInput', label: 'C' },
} as const satisfies Record<string, Rules>

export type Operation = keyof typeof OPERATIONS

export const rulesOf = (operation: Operation): Rules => OPERATIONS[operation]

/** "SignSale": how the module's log names the call. */
export const operationName = (operation: Operation) => {
  const { field } = OPERATIONS[operation]
  return `S${field.slice(1)}`
}
