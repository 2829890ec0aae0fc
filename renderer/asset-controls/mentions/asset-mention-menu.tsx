import { useLexicalComposerContext } from '@lexical/react/LexicalComposerContext'
import { COMMAND_PRIORITY_HIGH, HISTORY_PUSH_TAG, KEY_DOWN_COMMAND, type LexicalEditor, mergeRegister } from 'lexical'
import { LayoutGrid, List } from 'lucide-react'
import { useEffect, useEffectEvent, useMemo, useState } from 'react'
import type { AssetMentionOption } from '#schema/prompts/mentions/asset-mentions'
import { isComposingKey } from '../../foundation/composing-key'
import { Segment, Segments } from '../../foundation/controls'
import { Popover, PopoverAnchor, PopoverContent } from '../../foundation/overlays'
import { useI18n } from '../../foundation/texts/i18n'
import { CATEGORY_ICONS, filterMentionOptions, type MentionMenuCategory, offeredCategories } from './mention-categories'
import { MentionOptionList, type MentionMenuView } from './mention-option-list'
import { $replaceQueryWithMention, followMentionQuery } from './mention-query'

interface AssetMentionMenuProps {
  options: readonly AssetMentionOption[]
  emptyLabel: string
  exclusiveStyles: boolean
}

/** The options for what follows an "@", at the caret. The focus stays in the field throughout. */
export function AssetMentionMenu({ options, emptyLabel, exclusiveStyles }: AssetMentionMenuProps) {
  const { t } = useI18n()
  const [editor] = useLexicalComposerContext()
  const [typed, setQuery] = useMentionQuery(editor)
  const goesOn = typed === undefined || !/\s/.test(typed) || filterMentionOptions(options, 'all', typed).length > 0
  const query = goesOn ? typed : undefined
  const [chosenCategory, setCategory] = useState('all')
  const [view, setView] = useState<MentionMenuView>('list')
  const [active, setActive] = useState({ search: '', index: 0 })
  const caret = useMemo(() => ({ current: { getBoundingClientRect: () => measureCaret(editor) } }), [editor])

  const categories = query === undefined ? [] : offeredCategories(options)
  const category: MentionMenuCategory = categories.find((offered) => offered === chosenCategory) ?? 'all'
  const entries = query === undefined ? [] : filterMentionOptions(options, category, query)
  const search = `${category}:${query}`
  if (active.search !== search) setActive({ search, index: 0 })
  const activeIndex = Math.min(active.index, entries.length - 1)

  function choose(option: AssetMentionOption) {
    editor.update(() => $replaceQueryWithMention(option, exclusiveStyles), { tag: HISTORY_PUSH_TAG })
    setQuery(undefined)
  }

  const press = useEffectEvent((event: KeyboardEvent) => {
    if (query === undefined || event.shiftKey || isComposingKey(event)) return false
    const step = event.key === 'ArrowDown' ? 1 : event.key === 'ArrowUp' ? -1 : 0
    if (step === 0 && event.key !== 'Enter') return false
    event.preventDefault()
    event.stopPropagation()
    const option = entries[activeIndex]
    if (option && step === 0) choose(option)
    else if (option) setActive({ search, index: (activeIndex + step + entries.length) % entries.length })
    return true
  })
  useEffect(() => editor.registerCommand(KEY_DOWN_COMMAND, (event) => press(event), COMMAND_PRIORITY_HIGH), [editor])

  if (query === undefined) return null
  return (
    <Popover open>
      <PopoverAnchor virtualRef={caret} />
      <PopoverContent
        data-asset-mention-menu=""
        aria-label={t('canvas.scriptDialog.mentions.label')}
        align="start"
        sideOffset={6}
        collisionPadding={8}
        className="mention-menu"
        onOpenAutoFocus={(event) => event.preventDefault()}
        onCloseAutoFocus={(event) => event.preventDefault()}
        // As the topmost layer the menu hears Escape before a dialog around the field does.
        onEscapeKeyDown={(event) => {
          event.preventDefault()
          event.stopPropagation()
          setQuery(undefined)
        }}
        onMouseDown={(event) => event.preventDefault()}
        onClick={(event) => event.stopPropagation()}
      >
        <div className="flex flex-none items-center justify-between gap-2 p-1.5 pb-0">
          <Segments
            aria-label={t('canvas.scriptDialog.mentions.tabsLabel')}
            value={category}
            className="overflow-x-auto"
            onValueChange={setCategory}
          >
            {categories.map((id) => {
              const Icon = CATEGORY_ICONS[id]
              return (
                <Segment key={id} value={id} className="px-2">
                  <Icon />
                  {t(`canvas.scriptDialog.mentions.tabs.${id}`)}
                </Segment>
              )
            })}
          </Segments>
          <Segments
            aria-label={t('canvas.scriptDialog.mentions.viewsLabel')}
            value={view}
            onValueChange={(next) => setView(next === 'grid' ? next : 'list')}
          >
            {(['list', 'grid'] as const).map((id) => {
              const name = t(`canvas.scriptDialog.mentions.views.${id}`)
              return (
                <Segment key={id} value={id} aria-label={name} title={name}>
                  {id === 'list' ? <List /> : <LayoutGrid />}
                </Segment>
              )
            })}
          </Segments>
        </div>
        {entries.length > 0 ? (
          <MentionOptionList options={entries} view={view} activeIndex={activeIndex} onSelect={choose} />
        ) : (
          <p className="px-4 py-8 text-center text-xs text-fg-muted">{emptyLabel}</p>
        )}
      </PopoverContent>
    </Popover>
  )
}

/** Undefined while the menu is closed. */
function useMentionQuery(editor: LexicalEditor) {
  const [query, setQuery] = useState<string>()
  useEffect(() => {
    const close = () => setQuery(undefined)
    return mergeRegister(
      followMentionQuery(editor, (next) => setQuery(editor.getRootElement() === document.activeElement ? next : undefined)),
      editor.registerRootListener((root) => {
        root?.addEventListener('blur', close)
        return () => root?.removeEventListener('blur', close)
      }),
    )
  }, [editor])
  return [query, setQuery] as const
}

function measureCaret(editor: LexicalEditor): DOMRect {
  const selection = getSelection()
  const caret = selection?.rangeCount ? selection.getRangeAt(0).getBoundingClientRect() : undefined
  return caret?.height ? caret : (editor.getRootElement()?.getBoundingClientRect() ?? new DOMRect())
}
