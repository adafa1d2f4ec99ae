/*
 * Lists who is on the group call in a sheet, this user first and then the members, each with a
 * connection dot and badges. The sheet reads the shown call itself instead of being handed a copy,
 * so it can follow changes while it is open. It closes with the call.
 */
import type { PageProps } from "#core/pages.ts";
import { useAppData } from "#ui/app-scope.tsx";
import { Avatar, MyAvatar } from "#ui/avatars/avatar.tsx";
import { Icon, type IconName } from "#ui/elements/icons/icon.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import type { Place } from "#ui/over/place.ts";
import { showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";
import { Text } from "#ui/text/text.tsx";
import { useCallEnd } from "../../screen/use-call-end.ts";
import styles from "./people-sheet.module.css";

export function showPeopleSheet(here: Place): Promise<void> {
  return showVelmuraSheet(here, PeopleSheet, {}, { title: "On this call" });
}

/**
 * The names do double work: Row looks up each flag by its name and writes that name to data-badge.
 */
interface Badges {
  sharing: boolean;
  recording: boolean;
  muted: boolean;
}

function PeopleSheet({ close }: PageProps) {
  useCallEnd(close);
  const lang = useLang();
  const call = useAppData(({ calls }) => calls.group.shown);
  // The call can be gone before the sheet has closed. This stays below the hooks, which must run
  // in the same order each time.
  if (!call) return null;
  // These flags are this user's own; inside the map below, recording and muted mean the member's
  // instead.
  const { members, muted, recording, sharingScreen } = call;
  return (
    <ul className={styles.people}>
      <Row label={lang.tx("You")} connected recording={recording} muted={muted} sharing={sharingScreen} />
      {members.map(({ id, label, up, sharing, recording, muted }) => (
        <Row
          key={id}
          account={id}
          label={label}
          sharing={sharing}
          recording={recording}
          muted={muted}
          connected={up}
        />
      ))}
      {members.length === 0 && (
        <li className={styles.nobody}>
          <Text>Waiting for members to join…</Text>
        </li>
      )}
    </ul>
  );
}

/**
 * A row without an account is this user's and gets MyAvatar. The flags left over after the named
 * props are gathered in "on".
 */
function Row({
  account,
  label,
  connected,
  ...on
}: { account?: string; label: string; connected: boolean } & Badges) {
  const lang = useLang();
  // Sets the order of the badges. A flag added to Badges stays unseen until it has an entry here,
  // while a misspelt name fails the type check.
  const badges: [keyof Badges, IconName, string][] = [
    ["sharing", "screenShare", "Sharing"],
    ["recording", "fiberManualRecord", "Recording"],
    ["muted", "micOff", "Muted"],
  ];
  return (
    <li className={styles.row}>
      {account ? <Avatar of={account} size={38} /> : <MyAvatar size={38} />}
      <span
        className={styles.dot}
        data-up={connected}
        role="img"
        aria-label={lang.tx(connected ? "Connected" : "Connecting…")}
      />
      <Text verbatim maxLines={1} className={styles.name}>
        {label}
      </Text>
      {badges.map(
        ([name, icon, words]) =>
          on[name] && (
            <span key={name} className={styles.badge} data-badge={name}>
              <Icon name={icon} size={12} />
              <Text>{words}</Text>
            </span>
          ),
      )}
    </li>
  );
}
