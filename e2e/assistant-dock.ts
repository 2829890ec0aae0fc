import type { Page } from 'playwright'
import { button } from './generation-steps'

export const panelOf = (page: Page) => page.getByRole('dialog', { name: 'Assistant', exact: true })

export async function chooseCreateMode(page: Page) {
  await panelOf(page).getByRole('combobox', { name: 'Mode', exact: true }).click()
  await page.getByRole('option', { name: /^Create/ }).click()
}

export async function ask(page: Page, request: string) {
  await panelOf(page).getByRole('textbox', { name: 'Message to the assistant' }).click()
  await page.keyboard.insertText(request)
  await button(page, 'Send').click()
}
