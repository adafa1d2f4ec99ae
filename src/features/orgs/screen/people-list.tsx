/*
 * Lists the people of the organisation and, for admins while the archive is on, those who have
 * left. Both lists come from the directory and use a person's mark as the key of a row. Rows can
 * be tapped only where the backup pair is held: members open through openPerson, former ones
 * through showOrgArchive.
 */
import { useApp } from "#ui/app-scope.tsx";
import { IconButton } from "#ui/elements/buttons/icon-button.tsx";
import { CardNote } from "#ui/elements/cards.tsx";
import { verbatim } from "#ui/language/lang.ts";
import { useLang } from "#ui/language/lang-scope.tsx";
import { sortableWhen } from "#ui/language/time-labels.ts";
import { RowsInSight } from "#ui/lists/rows-in-sight.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { PanelRow } from "#ui/settings/panel-row.tsx";
import { ListPanel } from "#ui/settings/panels.tsx";
import { SettingsLabel } from "#ui/settings/settings-rows.tsx";
import { useAction } from "#ui/use-action.ts";
import { openPerson } from "../archive/open-person.ts";
import { showOrgArchive } from "../archive/show-archive.ts";
import type { OrgPerson } from "../records/person.ts";
import { addToChats } from "./admin-flows.tsx";
import { personFacts, personLabel } from "./texts.ts";

/** Everybody in the organisation. */
export function PeopleList() {
  const here = usePlace();
  const lang = useLang();
  // The own handle is needed to leave "Add to chats" off one's own row. A person without a handle
  // gets no such button either.
  const { holdsKey, mine, people } = useApp(({ handles, orgs }) => ({
    holdsKey: orgs.admin.isAdmin && orgs.duties.backupPair !== undefined,
    mine: handles.myHandle,
    people: orgs.directory.people,
  }));
  // One action serves all rows and is given the person at each tap.
  const add = useAction((person: OrgPerson) => addToChats(here, person));
  const open = useAction((person: OrgPerson) => openPerson(here, person, lang));
  // Has to come after the hooks above, since React needs the same hooks in the same order on every
  // render.
  if (people.length === 0) return null;
  return (
    <ListPanel>
      <RowsInSight name="People" items={people} keyOf={({ mark }) => mark}>
        {(person, tabIndex) => {
          const { escrow, escrowed, handle, role } = person;
          // Being marked as escrowed is not enough; the escrow itself must be there too. For an
          // admin with the backup pair, a person with escrowed set but no escrow gets a row that
          // does not answer a tap.
          const mayOpen = holdsKey && escrowed && escrow !== undefined;
          return (
            <PanelRow
              icon={role === "admin" ? "shield" : "person"}
              title={verbatim(personLabel(person, lang))}
              subtitle={personFacts(person, people, lang)}
              tabIndex={tabIndex}
              onTap={mayOpen ? () => open.run(person) : undefined}
              control={
                handle &&
                handle !== mine && (
                  <IconButton
                    icon="chatBubbleOutline"
                    label="Add to chats"
                    tabIndex={tabIndex}
                    onClick={() => add.run(person)}
                  />
                )
              }
              testId="org-person"
            />
          );
        }}
      </RowsInSight>
    </ListPanel>
  );
}

/** The people whose backups the organisation keeps after they have left. */
export function FormerPeople() {
  const here = usePlace();
  const lang = useLang();
  // Unlike in PeopleList, being an admin is not checked here, because the list below is already
  // undefined for everybody else. An admin without the pair still sees the names but cannot open
  // them.
  const holdsKey = useApp(({ orgs }) => orgs.duties.backupPair !== undefined);
  const open = useAction((person: OrgPerson) => showOrgArchive(here, person));
  // Undefined for those who are not admins and while the archive is off, so the whole section goes
  // as soon as the rules stop keeping one. The check below treats that like an empty list.
  const people = useApp(({ orgs }) =>
    orgs.admin.isAdmin && orgs.archiveOn ? orgs.directory.leftPeople : undefined,
  );
  if (!people?.length) return null;
  // A leftAt of 0 or less gives no subtitle, so no made-up day is shown. Otherwise the first ten
  // characters of the sortable time are used.
  return (
    <>
      <SettingsLabel text="People who left" as="h2" />
      <CardNote text="Their archive stays with the organisation until its rules stop keeping one." />
      <ListPanel>
        <RowsInSight name="People who left" items={people} keyOf={({ mark }) => mark}>
          {(person, tabIndex) => (
            <PanelRow
              icon="personOff"
              title={verbatim(personLabel(person, lang))}
              subtitle={
                person.leftAt > 0 ? ["Left {0}", sortableWhen(person.leftAt).slice(0, 10)] : undefined
              }
              tabIndex={tabIndex}
              onTap={holdsKey ? () => open.run(person) : undefined}
              testId="org-former-person"
            />
          )}
        </RowsInSight>
      </ListPanel>
    </>
  );
}
