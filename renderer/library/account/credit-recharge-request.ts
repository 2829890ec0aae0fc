export const creditRechargeRequestedEvent = 'tovan:credit-recharge-requested'

/** Asks for the dialog in which credits are bought, from anywhere on the page. */
export function requestCreditRecharge(): void {
  window.dispatchEvent(new Event(creditRechargeRequestedEvent))
}
