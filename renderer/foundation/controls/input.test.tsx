/*
 * Checks the input together with the field rules behind it: what counts as an error and how it
 * looks, what the counter reads, and how a surrounding field lends its name and message.
 */
import { expect, test } from 'vitest'
import { render } from 'vitest-browser-react'
import { Field, Input, type InputProps } from '.'

/**
 * `invalid` is the attribute as rendered, null when absent. Being in error and looking red are
 * separate: a tone alone colours the frame without setting the attribute, and the plain variant
 * drops that tone but still shows a real error.
 */
const errors: { name: string; props: InputProps; invalid: string | null; red: boolean }[] = [
  { name: 'a grammar mistake', props: { 'aria-invalid': 'grammar' }, invalid: 'true', red: true },
  { name: 'aria-invalid "false"', props: { 'aria-invalid': 'false' }, invalid: 'false', red: false },
  { name: 'an error in a plain field', props: { variant: 'plain', error: true }, invalid: 'true', red: true },
  { name: 'the tone alone', props: { tone: 'error' }, invalid: null, red: true },
  { name: 'the tone alone in a plain field', props: { variant: 'plain', tone: 'error' }, invalid: null, red: false },
]
for (const { name, props, invalid, red } of errors) {
  test(`${name} ${red ? 'shows' : 'shows no'} red frame`, async () => {
    const screen = await render(<Input aria-label="Name" {...props} />)
    const input = screen.getByRole('textbox').element()
    expect(input.getAttribute('aria-invalid')).toBe(invalid)
    // Compares the computed colour, so the style sheet takes part in this test and a new error red
    // has to be entered here too.
    expect(getComputedStyle(input).borderColor === 'rgb(237, 123, 93)').toBe(red)
  })
}

/**
 * With a limit of 5 and a warning from 4, four characters are near and six are over, because over
 * is decided before near. Exactly 5 of 5 is not over.
 */
const counts: { props: InputProps; text: string; level: string }[] = [
  { props: { maxLength: 5, value: 'four' }, text: '4/5', level: 'normal' },
  { props: { maxLength: 5, value: 'fives' }, text: '5/5', level: 'normal' },
  { props: { maxLength: 5, warnLength: 4, value: 'four' }, text: '4/5', level: 'near' },
  { props: { maxLength: 5, warnLength: 4, value: 'sixsix' }, text: '6/5', level: 'over' },
  { props: { defaultValue: '雨夜' }, text: '2', level: 'normal' },
]
for (const { props, text, level } of counts) {
  test(`the counter of ${JSON.stringify(props)} reads ${text} (${level})`, async () => {
    const screen = await render(<Input showCount onChange={() => {}} {...props} />)
    await expect.element(screen.getByText(text, { exact: true })).toHaveAttribute('data-level', level)
  })
}

test('a field names its control and describes its error', async () => {
  const screen = await render(
    <Field label="Project name" error="Another project has this name">
      <Input />
    </Field>,
  )
  const input = screen.getByRole('textbox', { name: 'Project name' })
  await expect.element(input).toHaveAccessibleDescription('Another project has this name')
  await expect.element(input).toBeInvalid()
})
