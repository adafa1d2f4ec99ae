/*
 * Builds the settings page of the quiet switch from three cards: the tap pattern, the chats that
 * the second session shows, and the person who is told. The people are selected once, in the page,
 * and handed to both lower cards, so these offer the same chats in the same order. The two cards
 * read the current choice from the quiet session and write a new one through its setters, which
 * store it first and then tell the app that something changed.
 */
import type { AppState } from "#core/hall.ts";
import { type Contact, isGroup } from "#records/conversation.ts";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { GradientIcon } from "#ui/elements/buttons/gradient.tsx";
import { SurfaceCard } from "#ui/elements/cards.tsx";
import { verbatim } from "#ui/language/lang.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { SettingsFrame } from "#ui/settings/frame/settings-screen.tsx";
import { SettingsDropdownRow } from "#ui/settings/settings-dropdown-row.tsx";
import { VelmuraSwitchTile } from "#ui/settings/switch-tile.tsx";
import { ExpandableText } from "#ui/text/expandable-text.tsx";
import { Text } from "#ui/text/text.tsx";
import styles from "./duress-screen.module.css";
import { PatternCard } from "./pattern-card.tsx";

/**
 * The word for the device is put into these texts when the page is drawn. Each finished text is
 * also the key of its list item, so no two of them may be alike.
 */
const warningsOn = (word: string) => [
  `Choose a tap pattern. Tapping it switches this ${word} to a second Velmura that contains only the conversations you choose below — from the lock screen (anywhere but the PIN keypad), or from inside the app while someone is watching. Everything else is not hidden from view; it is not opened at all. The same pattern brings you back, after your usual unlock — your Velmura PIN, this ${word}’s fingerprint or face check, or the recovery phrase.`,
  `Nothing on this ${word} records that you have done this. There is no switch to find, no file that appears, no setting that reads differently. Someone using the ${word} cannot tell this feature is in use.`,
  "While the second Velmura is open, the app does not connect to the network at all. No messages arrive, none are sent, and nothing you do is written to your real messages.",
  "The quiet alert is real protection, and it is also a network event a capable adversary can see. It goes out as an ordinary message that looks like every other message — but somebody watching your connection knows a message was sent.",
  `This does not defend against someone who takes the ${word} and analyses it later with the right tools, and it does not defend against someone who knows this feature exists and demands the pattern.`,
];

/** The screen promises that nothing records its use, and an error says where it happened. */
const isUnlogged = true;

/**
 * Stands as the last of the points while the app lock is off. It is left out in the quiet session,
 * even when the lock is off there.
 */
const withoutLock =
  "Turn on “Require unlock” as well. Without it, anybody who reloads this window or opens Velmura again is in your real conversations.";

/** Sets up the quiet switch: its pattern, the chats that it shows, and who is told. */
export function DuressScreen() {
  const { word } = useAppState().program.platform.device;
  const people = useApp(candidatesOf);
  // In the quiet session it would tell the way out.
  const lacksLock = useApp(({ appLock, quiet }) => !appLock.appLockEnabled && !quiet.decoyActive);
  return (
    <SettingsFrame title="Quiet switch">
      <SurfaceCard inset={16}>
        <div className={styles.warning}>
          <GradientIcon name="visibilityOff" size={22} />
          <Text as="h2">{`If you are made to unlock this ${word}`}</Text>
        </div>
        <ul className={styles.points}>
          {[...warningsOn(word), ...(lacksLock ? [withoutLock] : [])].map((point) => (
            <li key={point}>
              <Text>{point}</Text>
            </li>
          ))}
        </ul>
      </SurfaceCard>
      <Heading text="The pattern" />
      <PatternCard />
      <Heading text="What it shows" />
      <VisibleCard people={people} />
      <Heading text="Quiet alert" />
      <ContactCard people={people} />
    </SettingsFrame>
  );
}

/**
 * Gives the people that both cards offer. Groups are left out, and so are official accounts, which
 * the quiet alert would also turn down when it is sent. The rest is sorted by plain name in lower
 * case, so "anna" comes before "Bert" and "bert" stands with "Bert". The name is worked out once
 * for each contact and carried along, instead of again in each comparison.
 */
function candidatesOf({ contacts, conversations }: AppState): Contact[] {
  // Mapping makes a new array before `sort`, which works in place, so the app's own list of
  // conversations keeps its order.
  return conversations.all
    .map(({ contact }) => contact)
    .filter((contact) => !isGroup(contact) && !contacts.isOfficial(contact.accountId))
    .map((contact) => ({ contact, name: contacts.plainName(contact).toLowerCase() }))
    .sort((one, other) => one.name.localeCompare(other.name))
    .map(({ contact }) => contact);
}

function Heading({ text }: { text: string }) {
  return (
    <Text as="h2" className={styles.heading}>
      {text}
    </Text>
  );
}

/**
 * One switch for each person. A change goes to `setDuressVisible`, and the switch follows
 * `decoyVisible`, which is replaced only after the choice was stored. When turning a chat off
 * fails, its switch therefore still reads on, and the quiet session tries again ten seconds later.
 */
function VisibleCard({ people }: { people: readonly Contact[] }) {
  const here = usePlace();
  const { contacts, quiet } = here.app;
  // The setter puts a new array in place of the old one and doesn't alter it, so a changed choice
  // is also a different value here.
  const visible = useApp(({ quiet }) => quiet.decoyVisible);
  return (
    <SurfaceCard inset={16}>
      <ExpandableText
        className={styles.explanation ?? ""}
        text="These conversations continue into the second Velmura, so it is not empty. New messages in them are kept in both places from the moment you turn one on; what came before is not copied across."
      />
      <div className={styles.people}>
        {people.length === 0 && <Text as="p">No conversations yet.</Text>}
        {people.map((contact) => (
          <VelmuraSwitchTile
            key={contact.id}
            title={verbatim(contacts.plainName(contact))}
            contentPadding={0}
            value={visible.includes(contact.id)}
            onChanged={(on) => attempt(here, () => quiet.setDuressVisible(contact.id, on), { isUnlogged })}
          />
        ))}
      </div>
    </SurfaceCard>
  );
}

/**
 * Lets one person, or nobody, be told. The empty id stands for nobody, here as in the store, and
 * with it the alert returns before it opens the account. If the stored id belongs to none of the
 * people, the row falls back to the empty value, so that its value is one of its choices.
 */
function ContactCard({ people }: { people: readonly Contact[] }) {
  const here = usePlace();
  const told = useApp(({ quiet }) => quiet.decoyContact);
  // The value is the id of the chat and not that of the account, because the alert looks up the
  // account from the chat when it is sent.
  const choices = people.map((contact) => ({
    value: contact.id,
    label: here.app.contacts.plainName(contact),
    verbatim: true,
  }));
  return (
    <SurfaceCard inset={16}>
      <ExpandableText
        className={styles.explanation ?? ""}
        text="One person is sent an ordinary-looking message the moment the quiet switch is used. Agree what it means with them beforehand — it is deliberately dull, and it does not appear in the second Velmura’s sent messages."
      />
      <SettingsDropdownRow
        testId="duress-contact"
        icon="personPin"
        title="Who is told"
        subtitle=""
        choices={[{ value: "", label: "Nobody" }, ...choices]}
        value={people.some(({ id }) => id === told) ? told : ""}
        onChanged={(id) => attempt(here, () => here.app.quiet.setDuressContact(id), { isUnlogged })}
      />
    </SurfaceCard>
  );
}
