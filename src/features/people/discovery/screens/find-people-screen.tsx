/*
 * Looks up which numbers in the user's address book belong to findable people, and lists those
 * found with a way to chat or to send a hello. A lookup runs when the screen opens, after a book
 * has been taken or chosen, and from the round button. Each run leaves a new list, a note or both,
 * and the markup picks its parts from that pair. A row reports a sent hello back to the screen,
 * which remembers it. Searching filters what was already found and starts no lookup.
 */
import { useEffect, useState } from "react";
import { searchable } from "#core/searchable.ts";
import { DiscoveryError } from "#net/api/relay-errors.ts";
import { VelmuraAppBar } from "#ui/app-bar.tsx";
import { useApp } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { Avatar } from "#ui/avatars/avatar.tsx";
import { TextButton, VelmuraButton } from "#ui/elements/buttons/buttons.tsx";
import { GradientIcon } from "#ui/elements/buttons/gradient.tsx";
import { GradientFab } from "#ui/elements/buttons/gradient-fab.tsx";
import { SurfaceCard } from "#ui/elements/cards.tsx";
import { ProgressRing } from "#ui/elements/progress-ring.tsx";
import type { Words } from "#ui/language/lang.ts";
import { useLang } from "#ui/language/lang-scope.tsx";
import { RowsInSight } from "#ui/lists/rows-in-sight.tsx";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { PageScaffold } from "#ui/page-scaffold.tsx";
import { ExpandableText } from "#ui/text/expandable-text.tsx";
import { VelmuraSearchField } from "#ui/text/search-field.tsx";
import { Text, worded } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import { outdatedBook } from "../book/address-book.ts";
import { notConnected, unreachable } from "../findable-numbers.ts";
import { hellosPerWeek } from "../knocks.ts";
import type { FoundPerson } from "../lookup.ts";
import styles from "./discovery-screens.module.css";
import { FindableCard } from "./findable-card.tsx";

/**
 * The kind steers more than the wording: "failure" gets the error style, "noBook" brings up the
 * large button for getting a book, and "partial" goes with a list that is usable but may lack
 * people.
 */
interface Note {
  words: Words;
  kind: "partial" | "noBook" | "failure";
}

/** Who of the user's address book is here, to chat with or to say hello to. */
export function FindPeopleScreen({ changeNumber }: { changeNumber: () => Promise<unknown> }) {
  const here = usePlace();
  const lang = useLang();
  const { book, knocks, lookup } = here.app.discovery;
  const hellosLeft = useApp(() => knocks.hellosLeft);
  // False until the platform has answered, so a missing book is at first met with the choice of a
  // file, and with the system's contacts once this turns true.
  const [hasSystems, setHasSystems] = useState(false);
  // Undefined until a lookup has succeeded, which is not the same as an empty list: only the
  // latter may be reported as nobody found.
  const [people, setPeople] = useState<readonly FoundPerson[]>();
  const [note, setNote] = useState<Note>();
  const [query, setQuery] = useState("");
  // Accounts greeted since the screen opened. They are kept here and not in the row, since a row
  // that the search filters out would lose its own state and offer the hello again.
  const [greeted, setGreeted] = useState<readonly string[]>([]);

  // Only the note is cleared at the start. The people of an earlier run stay in place, also when
  // this one fails, so a failure note can stand above a list that is still usable.
  const look = useAction(async () => {
    setNote(undefined);
    try {
      const { checked, isSpent, people, total } = await lookup.findPeopleIKnow();
      setPeople(people);
      // With 200 of 500 numbers checked, the slots are 200, 500 and 300. There is room for one
      // note, and the unfinished check goes before the outdated book.
      if (isSpent) setNote({ kind: "partial", words: [partly, checked, total, total - checked] });
      else if (book.isOutdated) setNote({ kind: "partial", words: outdatedBook });
    } catch (error) {
      setNote(noteOf(error));
    }
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: once, when the screen opens
  useEffect(() => void look.run(), []);

  // Runs beside the lookup, and either may end first. That does no harm, as the note's words and
  // buttons are worked out from both results at each render.
  useEffect(() => {
    attempt(here, async () => setHasSystems(await here.app.program.platform.contacts.canRead()));
  }, [here]);
  // A problem comes back as words and leaves the list as it was; only a book that was really taken
  // is worth a new lookup.
  const takeContacts = useAction(async () => {
    const problem = await book.takeSystems();
    if (problem) showVelmuraSnack(here, problem, { kind: "error" });
    else await look.run();
  });
  // There are three outcomes: a string is a problem to show, any other truthy value means there is
  // a new book to look through, and a falsy one changes nothing.
  const chooseBook = useAction(async () => {
    const chosen = await book.choose();
    if (typeof chosen === "string") showVelmuraSnack(here, chosen, { kind: "error" });
    else if (chosen) await look.run();
  });

  // Empty while nothing has been looked up. A blank query keeps everybody, because every name
  // contains the empty string.
  const shown = people?.filter((person) => matches(person, query)) ?? [];
  // Also true after a failed run if an earlier one succeeded, so the count of hellos left stays
  // below the old list. The texts about nobody found or somebody missing check the note as well.
  const isDone = !look.busy && people !== undefined;
  // An empty result is put into words only without a note or with a partial one, since a missing
  // book or a failure says nothing about who is there. The small buttons at the end complement the
  // large ones: "Use my contacts" is left out when the large one shows it, and so is the choice of
  // a book. The round button has no handler while a lookup runs, so it can't start a second.
  return (
    <PageScaffold column="lists" appBar={<VelmuraAppBar title="People I know" />}>
      <div className={styles.column}>
        <FindableCard onChange={changeNumber} />
        <div data-testid="find-people-search">
          <VelmuraSearchField hint="Search people I know" value={query} onChange={setQuery} />
        </div>
        {look.busy && (
          <p className={styles.line}>
            <ProgressRing size={24} label="Loading…" />
          </p>
        )}
        {note && (
          <Text
            as="p"
            role="status"
            {...worded(note.kind === "noBook" && hasSystems ? mayUseContacts : note.words)}
            className={note.kind === "failure" ? styles.error : undefined}
            data-testid="find-people-note"
          />
        )}
        {note?.kind === "noBook" && hasSystems && (
          <VelmuraButton
            label="Use my contacts"
            icon="contactsOutlined"
            busy={takeContacts.busy}
            onPressed={takeContacts.run}
            testId="find-people-use-contacts"
          />
        )}
        {note?.kind === "noBook" && !hasSystems && (
          <VelmuraButton
            label="Choose an address book"
            icon="contactsOutlined"
            busy={chooseBook.busy}
            onPressed={chooseBook.run}
            testId="find-people-open-settings"
          />
        )}
        {isDone && people.length === 0 && (!note || note.kind === "partial") && (
          <Text as="p" className={styles.centred}>
            {note
              ? "Nobody among the numbers checked so far."
              : "Nobody from your address book is findable on Velmura yet. Invite them from the + button — once your number is findable, every invite is one more person who can find you back."}
          </Text>
        )}
        {shown.length > 0 && (
          <RowsInSight name="People I know" items={shown} keyOf={({ account }) => account} dividerIndent={60}>
            {(person) => (
              <PersonRow
                person={person}
                isGreeted={greeted.includes(person.account)}
                onGreeted={() => setGreeted((all) => [...all, person.account])}
              />
            )}
          </RowsInSight>
        )}
        {isDone && people.length > 0 && shown.length === 0 && (
          <Text as="p" className={styles.centred} slots={[query.trim()]} data-testid="find-people-no-match">
            {"Nobody here matches “{0}”."}
          </Text>
        )}
        {isDone && people.length > 0 && (
          <Text
            as="p"
            className={styles.centred}
            slots={[hellosLeft, hellosPerWeek]}
            data-testid="hello-allowance"
          >
            {"{0} of {1} hellos left this week."}
          </Text>
        )}
        {isDone && !note && (
          <Text as="p" className={styles.small} data-testid="find-people-missing">
            Someone missing? They appear here once they open the latest Velmura with “people who have my
            number can find me” turned on.
          </Text>
        )}
        {!look.busy && note?.kind !== "noBook" && hasSystems && !book.isSystems && (
          <TextButton label="Use my contacts" busy={takeContacts.busy} onPressed={takeContacts.run} />
        )}
        {!look.busy && (note?.kind !== "noBook" || hasSystems) && (
          <TextButton label="Choose another address book" busy={chooseBook.busy} onPressed={chooseBook.run} />
        )}
        <SurfaceCard inset={14} testId="find-people-how">
          <ExpandableText
            className={styles.small}
            text={lang.tx(howItWorks, lang.tx(here.app.program.platform.device.word))}
          />
        </SurfaceCard>
      </div>
      <div className={styles.again}>
        <GradientFab
          icon="refresh"
          tooltip="Look again"
          testId="find-people-again"
          onTap={look.busy ? undefined : look.run}
        />
      </div>
    </PageScaffold>
  );
}

/**
 * Takes the place of the words from noteOf when the system's contacts can be read, as exporting a
 * file is then needless.
 */
const mayUseContacts =
  "Velmura hasn’t read your contacts. They are read on this device only and never leave it.";
/**
 * The slots are filled by position, so their order has to match the array built in the lookup:
 * checked, total, remainder.
 */
const partly =
  "Checked {0} of {1} numbers in your address book. The other {2} are checked the next time you open this. Numbers already checked are never counted again.";
/**
 * The slot takes the platform's word for the device, which is translated by itself before it is
 * put in.
 */
const howItWorks =
  "Your address book is read on this {0} and never leaves it. Each number becomes a blinded fingerprint and is matched here — we never learn who you looked for. Only people who turned on “people who have my number can find me” can appear, and a hello reaches someone only when each of you has the other’s number.";

/**
 * Sorts by the error's message, which serves as a code. Anything that isn't a DiscoveryError
 * counts as unreachable, and a code without words of its own is shown as it is: "bad_signatures"
 * gives "Could not finish the lookup (bad_signatures)."
 */
function noteOf(error: unknown): Note {
  if (!(error instanceof DiscoveryError)) return { kind: "failure", words: unreachable };
  if (error.message === "offline") return { kind: "failure", words: notConnected };
  if (error.message !== "no_permission")
    return { kind: "failure", words: ["Could not finish the lookup ({0}).", error.message] };
  return {
    kind: "noBook",
    words:
      "Velmura has no address book yet. It is read on this device only and never leaves it — export your contacts as a vCard (.vcf) file, and choose that.",
  };
}

/**
 * A person matches by either name or by number. The name in knownAs may be absent and then counts
 * as empty.
 */
function matches({ knownAs = "", name, number }: FoundPerson, query: string): boolean {
  const wanted = searchable(query.trim());
  // Typed spaces and dashes are dropped, so "98 76-5" looks for 98765. A query without digits must
  // skip the comparison of numbers: every number contains the empty string, and "anna" would match
  // everybody.
  const digits = query.replace(/\D/g, "");
  return (
    [name, knownAs].some((one) => searchable(one).includes(wanted)) ||
    (digits !== "" && number.includes(digits))
  );
}

/**
 * The beacon decides what the row offers: with one it is a hello, or a tick once that was sent;
 * without one it is the chat, and the avatar is drawn from the account.
 */
function PersonRow({
  person,
  isGreeted,
  onGreeted,
}: {
  person: FoundPerson;
  isGreeted: boolean;
  onGreeted: () => void;
}) {
  const here = usePlace();
  const lang = useLang();
  const { conversations, discovery, home } = here.app;
  // Several people can be found under one number. An index of 2 with 3 candidates reads "· 2 of
  // 3"; a single candidate gets no such mark.
  const { account, beacon, candidates, index, name, number } = person;
  const hello = useAction(async () => {
    const problem = await discovery.knocks.sayHelloTo(person);
    // The screen may have been closed while the hello was under way, and then there is nothing
    // left to tell or to update.
    if (here.gone) return;
    if (problem) return showVelmuraSnack(here, problem, { kind: "error" });
    // Comes after the check for a problem, so a refused hello leaves the button in place for
    // another try.
    onGreeted();
    const sent =
      "Hello sent to {0}. They see it if your number is in their address book too, and their answer opens the chat.";
    showVelmuraSnack(here, [sent, name], { kind: "success" });
  });

  // Does nothing when there is no conversation with the account.
  function openChat(): void {
    const chat = conversations.byAccount(account);
    if (chat) home.openAbove(chat);
  }

  return (
    <div className={styles.person} data-testid={`found-${account}`}>
      <Avatar of={beacon ? undefined : account} size={46} />
      <span className={styles.lines} data-testid={`found-lines-${account}`}>
        <span>
          <Text verbatim maxLines={1} data-testid={`found-name-${account}`}>
            {name}
          </Text>
          {candidates > 1 && (
            <Text className={styles.small} slots={[index, candidates]} data-testid={`same-number-${account}`}>
              {"· {0} of {1}"}
            </Text>
          )}
        </span>
        <Text verbatim className={styles.small} data-testid={`found-number-${account}`}>
          {number}
        </Text>
      </span>
      {!beacon && <TextButton label="Chat" onPressed={openChat} testId={`open-chat-${account}`} />}
      {beacon && isGreeted && <GradientIcon name="checkCircle" label={lang.tx("Hello sent")} />}
      {beacon && !isGreeted && (
        <TextButton
          label="+ Velmura"
          busy={hello.busy}
          onPressed={hello.run}
          testId={`say-hello-${account}`}
        />
      )}
    </div>
  );
}
