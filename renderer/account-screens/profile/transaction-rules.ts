/*
 * Turns billing transactions into what the history shows: a description in the user's language, a
 * formatted date, and one clean list out of several pages. The description is chosen from the most
 * specific evidence to the least: a generation task, then a known reason, then the raw reason,
 * then the kind alone. The paging functions keep no state and work only on the pages handed to
 * them.
 */
import type { CreditTransaction, CreditTransactionPage } from '#bridge/billing'
import type { Translate } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import type { Locale } from '../../foundation/texts/text-tree'
import { findCreditText, findPackageText } from '../service-texts'

/** The service writes the English name of a package into the reason of its purchase. */
const PURCHASE_PACKAGE_IDS = new Map([
  ['Starter', 'starter_20'],
  ['Standard', 'team_1000'],
  ['Growth', 'growth_2000'],
  ['Production', 'production_5000'],
  ['Training', 'training_10000'],
  ['Enterprise', 'enterprise_50000'],
  ['One-cent test', 'test_001'],
])

export function transactionDescription(transaction: CreditTransaction, t: Translate, locale: Locale): string {
  const { kind, reason } = transaction
  // A task id outranks the reason, so such a row gets translated wording even when the service
  // also wrote a reason.
  if (transaction.generationTaskId) return describeGeneration(transaction, t, locale)
  if (kind === 'grant') {
    // The anchors demand the whole sentence: "Purchased Starter credit package." yields "Starter",
    // which the map turns into starter_20.
    const purchased = /^Purchased (.+) credit package\.$/.exec(reason.trim())?.[1]
    // A package name that the map doesn't know gives undefined, and describePurchase then uses the
    // wording without a name.
    if (purchased) return describePurchase(PURCHASE_PACKAGE_IDS.get(purchased), t, locale)
    if (/^User-requested dev credit grant(;|$)/i.test(reason.trim())) return t('account.credits.transaction.general.grant')
  }
  // Reasons that match no pattern are shown as the service wrote them, untranslated.
  return reason || t(`account.credits.transaction.general.${kind}`)
}

/** Undefined at the end. An empty page is the end too, whatever total it names. */
export function nextHistoryOffset(last: CreditTransactionPage, pages: CreditTransactionPage[]): number | undefined {
  // Counts the rows as received, repeats included, because the offset refers to the service's
  // list. With 45 in total, pages of 20 and 20 give 40, and after the last 5 there is no next
  // offset.
  const loaded = pages.reduce((count, page) => count + page.transactions.length, 0)
  return last.transactions.length > 0 && loaded < last.total ? loaded : undefined
}

/** A charge between two pages shifts the offsets, and a row would seem to be billed twice. */
export function historyRows(pages: CreditTransactionPage[]): CreditTransaction[] {
  const rows = pages.flatMap((page) => page.transactions)
  // A Map keeps the place of the first copy and the content of the last: a, b followed by b, c
  // becomes a, b, c with the later b. Rows without an id are keyed by their index, so they aren't
  // merged with each other.
  return [...new Map(rows.map((row, index) => [row.id || index, row])).values()]
}

export function formatDate(value: string, formatter: Intl.DateTimeFormat): string {
  const time = Date.parse(value)
  // Intl.DateTimeFormat throws on an invalid date, so text that can't be parsed is returned
  // unchanged.
  return Number.isNaN(time) ? value : formatter.format(time)
}

function describeGeneration({ kind, generationKind, generationOperation }: CreditTransaction, t: Translate, locale: Locale): string {
  const action = kind === 'refund' ? 'refund' : 'consume'
  if (generationOperation === 'assistant_chat')
    return t(kind === 'refund' ? 'assistantRuntime.tokenRefund' : 'assistantRuntime.tokenReservation')
  // Grouping shots is an operation within script_generation, so the kind alone would label it as
  // storyboard generation.
  const isGrouping = generationKind === 'script_generation' && generationOperation === 'script_shot_grouping'
  const subject = isGrouping ? generationOperation : generationKind
  return findCreditText(`transaction.${subject}.${action}`, locale) ?? t(`account.credits.transaction.generation.${action}`)
}

function describePurchase(packageId: string | undefined, t: Translate, locale: Locale): string {
  const name = packageId && findPackageText(packageId, 'name', locale)
  return name ? interpolateMessage(t('account.credits.transaction.rechargePackage'), { name }) : t('account.credits.transaction.recharge')
}
