import { expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { Button, Tabs, TabsList, TabsTrigger } from '.'

test('the Tab key comes back to the chosen tab, also after it was pressed', async () => {
  const screen = await render(
    <Tabs defaultValue="a">
      <Button>Before</Button>
      <TabsList>
        <TabsTrigger value="a">First</TabsTrigger>
        <TabsTrigger value="b">Second</TabsTrigger>
      </TabsList>
    </Tabs>,
  )
  await screen.getByRole('tab', { name: 'Second' }).click()
  screen.getByText('Before').element().focus()
  await userEvent.keyboard('{Tab}')
  await expect.element(screen.getByRole('tab', { name: 'Second' })).toHaveFocus()
})
