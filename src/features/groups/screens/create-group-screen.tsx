/*
 * Shows the page for making a group: a name, a search over the people who can be added, and a list
 * to pick them from. Name, query and picks are state of the page, and the picks are kept as
 * account ids, so they outlast a change of the search. Creating hands name and picks to the group
 * admin, then replaces the page with the new chat, or keeps it open with a snack if that fails.
 */
import { useState } from "react";
import type { PageProps } from "#core/pages.ts";
import { EmptyPicker, NoMatches } from "#features/people/contacts/empty-states.tsx";
import { foundByName } from "#features/people/contacts/found-by-name.ts";
import { mostMembers } from "#records/group.ts";
import { VelmuraAppBar } from "#ui/app-bar.tsx";
import { useApp } from "#ui/app-scope.tsx";
import { GradientButton } from "#ui/elements/buttons/buttons.tsx";
import { ChoiceSearch } from "#ui/elements/choosers/choice-search.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { PageScaffold } from "#ui/page-scaffold.tsx";
import { Text, worded } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import styles from "./create-group-screen.module.css";
import { NameField } from "./name-field.tsx";
import { PeoplePicker } from "./people-picker.tsx";

/**
 * The user takes one place in the group. Were the limit 10, 9 others could be picked.
 */
const mostOthers = mostMembers - 1;

/** Where the user names a new group and picks its first members. */
export function CreateGroupScreen({ close }: PageProps) {
  const here = usePlace();
  const [name, setName] = useState("");
  const [query, setQuery] = useState("");
  const [selected, setSelected] = useState<readonly string[]>([]);
  const eligible = useApp(({ groups }) => groups.admin.groupEligibleContacts());
  const shown = useApp(({ contacts, requests }) =>
    foundByName(eligible, query, (contact) => ({
      name: contacts.contactDisplay(contact),
      waits: requests.isRequest(contact.accountId),
    })),
  );

  const create = useAction(async () => {
    const { groups, navigation } = here.app;
    const chat = await groups.admin.createGroup(name, selected);
    // The page may have been left while the group was being made; then neither a snack nor a jump
    // into the chat should follow.
    if (here.gone) return;
    if (!chat)
      return showVelmuraSnack(here, groups.admin.lastGroupError ?? "Could not create group.", {
        kind: "error",
      });
    // The page closes before the chat opens. On failure this isn't reached, so name and picks stay
    // for another try.
    close();
    navigation.openChatAt(chat.contact.id);
  });

  const isFull = selected.length >= mostOthers;
  // The first match can be picked straight from the search field. When the group is full or
  // nothing matches there is none, and the field gets no pickFirst.
  const first = isFull ? undefined : shown[0]?.accountId;
  const hasPeople = eligible.length > 0;
  // A name of spaces alone doesn't count, and at least one other person is needed.
  const canCreate = name.trim() !== "" && selected.length > 0;
  // The counter sets picks against the limit for others, without the user. With nobody to add, the
  // search is left out and a hint takes the counter's place.
  const fields = (
    <div className={styles.fields}>
      <NameField value={name} onChanged={setName} />
      {hasPeople && (
        <ChoiceSearch
          hint="Search :Handles"
          value={query}
          onChange={setQuery}
          picked={selected}
          pickFirst={first ? () => setSelected([...new Set(selected).add(first)]) : undefined}
        />
      )}
      <p className={styles.counter} role="status">
        <Icon name="groups" size={16} />
        <Text
          {...worded(
            hasPeople
              ? ["{0} selected · up to {1} members", selected.length, mostOthers]
              : "Add :Handles first — a group needs at least one member.",
          )}
        />
      </p>
    </div>
  );
  // Without a tap handler the button does nothing until name and picks are there.
  const button = (
    <footer className={styles.bottom}>
      <GradientButton
        label="Create group"
        icon="arrowForward"
        busy={create.busy}
        onTap={canCreate ? create.run : undefined}
      />
    </footer>
  );
  // Having nobody to add and finding nobody by the search are told apart: the first depends on all
  // eligible people, the second on the filtered list.
  return (
    <PageScaffold
      column="lists"
      appBar={<VelmuraAppBar title="New group" bottom={fields} />}
      bottomBar={button}
    >
      {!hasPeople && <EmptyPicker />}
      {hasPeople && shown.length === 0 && <NoMatches query={query.trim()} />}
      {shown.length > 0 && (
        <PeoplePicker
          people={shown}
          picked={selected}
          onChanged={setSelected}
          full={isFull}
          avatarSize={44}
        />
      )}
    </PageScaffold>
  );
}
