import type { ReactElement } from "react";
import { shownName } from "#records/shown-name.ts";
import type { AccountEntry } from "#storage/account-entry.ts";
import type { Lang, Words } from "#ui/language/lang.ts";
import { showBusy } from "#ui/over/dialogs/dialogs.tsx";
import type { Place } from "#ui/over/place.ts";
import { Text, worded } from "#ui/text/text.tsx";
import { decodeMembership } from "../records/membership.ts";
import type { OnlyThing } from "../records/only-with.ts";
import type { OrgPerson } from "../records/person.ts";
import { backupModeOf } from "../records/rules.ts";
import { personInText } from "./texts.ts";

/** Whoever has no connection can go all the same. */
const patience = 10_000;

/**
 * For the question before this account is deleted for good, or before somebody else is taken out: what their organisation would lose with
 * them. Without a connection, that is what it last told.
 */
export async function showWhatGoes(
  here: Place,
  other?: { person: OrgPerson | undefined; lang: Lang },
): Promise<ReactElement | undefined> {
  const { clock, orgs } = here.app;
  if (!orgs.admin.isAdmin) return undefined;
  // The refresh also hands the key to the backups to an admin who has just come in.
  const asked = clock.within(patience, () => orgs.directory.refresh());
  await showBusy(
    here,
    asked.catch(() => {}),
  );
  const only = (other ? orgs.directory.onlyWith(other.person?.mark) : orgs.membership?.only) ?? [];
  if (only.length === 0) return undefined;
  return <Sentences all={lossOf(only, other && personInText(other.person, other.lang), orgs.name)} />;
}

function lossOf(only: readonly OnlyThing[], person: string | undefined, org: string | undefined): Words[] {
  const loss: Words[] = [];
  if (only.includes("run"))
    loss.push([
      "You are the only admin. Nobody could bring people into {0} any more, take them out or restore their accounts. So first bring in another admin, from the organisation portal.",
      shownName(org),
    ]);
  else if (person)
    loss.push(["Only {0} has the key to all backups. First have them open Velmura once.", person]);
  else loss.push("Only you have the key to all backups. First have another admin open Velmura once.");
  if (only.includes("archive"))
    loss.push("Otherwise, the archive of those who have left can never be opened again.");
  else if (!only.includes("run"))
    loss.push("Otherwise, somebody whose computer breaks soon may never get their chats back.");
  return loss;
}

/** For the question before an account leaves this computer, to which only its words would bring it back. */
export async function showWhatWaits(here: Place, { slot }: AccountEntry): Promise<ReactElement | undefined> {
  const { app } = here;
  const stored = app.program.secureStoreOf(slot).org("org");
  const membership = decodeMembership(await stored.read(), app.clock.now());
  if (membership?.state !== "active") return undefined;
  const { only } = membership;
  const name = shownName(membership.name);
  const waits: Words[] = [];
  if (only.includes("run"))
    waits.push([
      "This account is the only admin of {0}. Until it is open on another device, nobody can bring people in, take them out or restore their accounts.",
      name,
    ]);
  else if (only.length > 0)
    waits.push([
      "Only this account has the key to all backups of {0}. Until it is open on another device, nobody there can restore an account.",
      name,
    ]);
  const hasBackups = backupModeOf(membership.rules ?? {}) !== "none";
  // An admin has the key to them again with the words.
  if (membership.role !== "admin" || !hasBackups)
    waits.push([
      hasBackups
        ? "The 12 words bring this work account back, and its chats need a restore code, which an admin of {0} makes."
        : "The 12 words bring this work account back, but not its chats: {0} keeps no backups.",
      name,
    ]);
  return <Sentences all={waits} />;
}

function Sentences({ all }: { all: readonly Words[] }) {
  return all.map((words) => <Text key={String(words)} {...worded(words)} as="p" />);
}
