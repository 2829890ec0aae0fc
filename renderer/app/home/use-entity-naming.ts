/*
 * Builds the naming callbacks for one entity from what differs between kinds: where to look for
 * others and how to rename. A name is first checked against the others, then sent to rename, whose
 * failures are reported and passed on.
 */
import { createDuplicateNameErrorMessage, findDuplicateName, isDuplicateNameError, type NamedEntityKind } from '#schema/entity-names'
import { localizeUserError } from '../../foundation/errors'
import { useI18n } from '../../foundation/texts/i18n'
import { appToast } from '../../foundation/toasts'
import type { LibraryEntityNaming } from '../../library/collections/library-entity-title'
import { useDuplicateNameToast } from '../../library/worlds/use-duplicate-name-toast'

interface Named {
  id: string
  name: string
}

/** Checks and changes names where they are shown. The user hears of every failure, and the field then stays open. */
export function useEntityNaming<Entity extends Named>(
  kind: NamedEntityKind,
  findOthers: (entity: Entity) => readonly Named[],
  rename: (entity: Entity, name: string) => Promise<unknown>,
): (entity: Entity) => Required<LibraryEntityNaming> {
  const { t } = useI18n()
  const warnOfDuplicateName = useDuplicateNameToast()
  return (entity) => ({
    // True means that the name is free. The entity's own id goes along because its own record may
    // be among the others.
    validateRename: (name) => !findDuplicateName(findOthers(entity), name, entity.id),
    onInvalidRename: () => void warnOfDuplicateName(new Error(createDuplicateNameErrorMessage(kind, entity.name))),
    onRename: (name) =>
      rename(entity, name).catch((error) => {
        // A duplicate name gets no toast at this point. Either way the error is thrown again;
        // swallowed, it would make the rename look successful.
        if (!isDuplicateNameError(error)) appToast.errorFrom(error, localizeUserError(error, t, 'common.errors.requestFailed'))
        throw error
      }),
  })
}
