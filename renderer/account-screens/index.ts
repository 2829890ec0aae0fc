export { CreditRechargeHost } from './recharge/credit-recharge-host'
export { SignInDialog } from './sign-in/sign-in-dialog'
