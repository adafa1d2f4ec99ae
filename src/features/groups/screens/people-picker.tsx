import type { Contact } from "#records/conversation.ts";
import { useApp } from "#ui/app-scope.tsx";
import { InitialsAvatar } from "#ui/avatars/initials-avatar.tsx";
import { Icon } from "#ui/elements/icon.tsx";
import { RowsInSight } from "#ui/lists/rows-in-sight.tsx";
import { Text } from "#ui/text/text.tsx";
import styles from "./people-picker.module.css";

interface PeoplePickerProps {
  people: readonly Contact[];
  /** Account ids, in the order in which they were ticked. */
  picked: readonly string[];
  onChanged: (picked: readonly string[]) => void;
  /** Nobody else can be ticked. */
  full?: boolean;
  avatarSize: number;
}

/** People to tick. It stands in an element that scrolls and has `data-scrolls`. */
export function PeoplePicker({ people, picked, onChanged, full = false, avatarSize }: PeoplePickerProps) {
  return (
    <RowsInSight name="Contacts" items={people} keyOf={idOf} dividerIndent={avatarSize + 30}>
      {(contact, tabIndex) => {
        const { accountId = "" } = contact;
        const on = picked.includes(accountId);
        const isBarred = full && !on;
        const toggle = () =>
          onChanged(on ? picked.filter((one) => one !== accountId) : [...picked, accountId]);
        return (
          <label className={styles.person} data-barred={isBarred}>
            <InitialsAvatar size={avatarSize} />
            <Name contact={contact} />
            {/* Not `disabled`, or the arrows couldn't pass it. */}
            <input
              type="checkbox"
              checked={on}
              aria-disabled={isBarred}
              tabIndex={tabIndex}
              onChange={() => isBarred || toggle()}
            />
            <span className={styles.check}>{on && <Icon name="check" size={16} />}</span>
          </label>
        );
      }}
    </RowsInSight>
  );
}

function Name({ contact }: { contact: Contact }) {
  return (
    <Text verbatim maxLines={1} className={styles.name}>
      {useApp(({ contacts }) => contacts.contactDisplay(contact))}
    </Text>
  );
}

function idOf({ id }: Contact): string {
  return id;
}
