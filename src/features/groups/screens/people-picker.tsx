/*
 * Shows contacts as rows to tick and reports each change as a new list of account ids. The
 * selection belongs to the caller, which passes it back as `picked`. `RowsInSight` calls the row
 * function for a contact and supplies its `tabIndex`, and `Person` adds name and avatar.
 */
import type { ComponentProps } from "react";
import type { Contact } from "#records/conversation.ts";
import { useApp } from "#ui/app-scope.tsx";
import { Avatar } from "#ui/avatars/avatar.tsx";
import { RowsInSight } from "#ui/lists/rows-in-sight.tsx";
import { TickRow } from "#ui/lists/tick-row.tsx";

interface PeoplePickerProps {
  people: readonly Contact[];
  /** Account ids, in the order in which they were ticked. */
  picked: readonly string[];
  /**
   * Gets a new array each time. A new tick goes to the end, which keeps the order of ticking: with
   * a and b picked, ticking c gives a, b, c, and unticking a then gives b, c.
   */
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
        // `full` bars just the rows that aren't ticked, so that somebody can still be taken out to
        // make room.
        const on = picked.includes(accountId);
        return (
          <Person
            contact={contact}
            avatarSize={avatarSize}
            tabIndex={tabIndex}
            ticked={on}
            barred={full && !on}
            onToggle={() =>
              onChanged(on ? picked.filter((one) => one !== accountId) : [...picked, accountId])
            }
          />
        );
      }}
    </RowsInSight>
  );
}

type PersonProps = Omit<ComponentProps<typeof TickRow>, "leading" | "name"> & {
  contact: Contact;
  avatarSize: number;
};

function Person({ contact, avatarSize, ...row }: PersonProps) {
  const name = useApp(({ contacts }) => contacts.contactDisplay(contact));
  return <TickRow {...row} name={name} leading={<Avatar of={contact.accountId} size={avatarSize} />} />;
}

function idOf({ id }: Contact): string {
  return id;
}
