/*
 * Puts people, rules and backups of an organisation into short texts for its screens. whichOne and
 * personFacts give Words, in which the values still stand apart from the sentence, while the
 * others give strings that have gone through lang.tx. rulesLine and backupLine both take the place
 * of the backups from backupSentence, so the two can't tell different stories. Nothing here keeps
 * state: all of it follows from the arguments.
 */
import { backupCloudName } from "#build";
import type { AppState } from "#core/hall.ts";
import { disappearLabel } from "#features/messaging/chats/disappearing.ts";
import { shownName } from "#records/shown-name.ts";
import type { Lang, Words } from "#ui/language/lang.ts";
import { dayLabel } from "#ui/language/time-labels.ts";
import { type OrgPerson, personName, sharesName } from "../records/person.ts";
import {
  backupModeOf,
  backupRegionOf,
  keepsArchive,
  longestTimerOf,
  mayForwardOut,
  type OrgBackupMode,
  type OrgBackupRegion,
  type OrgRules,
} from "../records/rules.ts";

/**
 * In seconds, like the timers in the rules.
 */
const day = 86_400;

export function personLabel(person: OrgPerson | undefined, lang: Lang): string {
  // An empty name would stay empty here, as ?? replaces null and undefined alone; personInText
  // replaces that one too.
  return (person && personName(person)) ?? lang.tx("A member");
}

/** How a person is called inside a sentence. */
export function personInText(person: OrgPerson | undefined, lang: Lang): string {
  return shownName(person && personName(person)) || lang.tx("a member");
}

/** Before one of them is removed: the wrong one would lose their chats. */
export function whichOne(person: OrgPerson, people: readonly OrgPerson[], lang: Lang): Words | undefined {
  const { handle, joinedAt } = person;
  // 0 means that no date is known, and a label made from it would name a false day.
  if (joinedAt === 0) return undefined;
  const since = dayLabel(joinedAt, lang);
  return handle && sharesName(person, people)
    ? [
        "Somebody else has the same name. This is :{0}, who has been in the organisation since {1}.",
        shownName(handle),
        since,
      ]
    : ["They have been in the organisation since {0}.", since];
}

/** What the list says below a name. */
export function personFacts(person: OrgPerson, people: readonly OrgPerson[], lang: Lang): Words | undefined {
  const { handle, joinedAt } = person;
  if (!handle) return undefined;
  // The date is there to tell namesakes apart, so it is left out where nobody in `people` shares
  // the name.
  return joinedAt > 0 && sharesName(person, people)
    ? [":{0} · Since {1}", handle, dayLabel(joinedAt, lang)]
    : [":{0}", handle];
}

/** All that an organisation's rules say, in one line. `device` is what the user's computer is called. */
export function rulesLine(rules: OrgRules, lang: Lang, device: string, isWiped = true): string {
  // Rules that name no number of days count as 14. One day has a sentence of its own, as "1 days"
  // would be wrong.
  const days = typeof rules.lease_days === "number" ? rules.lease_days : 14;
  const lease =
    days === 1
      ? lang.tx(`A ${device} away for a day is wiped`)
      : lang.tx(`A ${device} away for {0} days is wiped`, days);
  return [
    messagesSentence(longestTimerOf(rules), lang),
    lang.tx(mayForwardOut(rules) ? "Forwarding allowed" : "No forwarding outside the organisation"),
    ...(isWiped ? [lease] : []),
    lang.tx(backupSentence(backupModeOf(rules), backupRegionOf(rules))),
    ...(keepsArchive(rules) ? [lang.tx("An archive is kept")] : []),
  ].join(" · ");
}

function messagesSentence(seconds: number, lang: Lang): string {
  if (seconds === 0) return lang.tx("Messages stay");
  // Rounded to whole days: 604,800 seconds read as 7 days, 129,600 as 2 and 100,000 as one. Less
  // than half a day gives 0, and then the seconds themselves go to the label, as with 3,600.
  const days = Math.round(seconds / day);
  if (days > 1) return lang.tx("Messages disappear after {0} days", days);
  // An admin signs this line, so a short time must not read as none.
  return lang.tx("Messages disappear after {0}", lang.tx(disappearLabel(days === 0 ? seconds : day)));
}

const regions = { in: " in India", eu: " in Europe", any: "" };

/**
 * Gives the English sentence untranslated; both callers pass it through lang.tx.
 */
function backupSentence(mode: OrgBackupMode, region: OrgBackupRegion): string {
  if (mode === "none") return "No backups";
  if (mode === "own") return "Backups to the organisation’s own storage";
  return `Backups to ${backupCloudName}${regions[region]}`;
}

/** Where this account's backups go, whether they can be made, and who can read them. */
export function backupLine({ orgs, program }: AppState, lang: Lang): string {
  const { archiveOn, backupMode, backupReadiness, backupRegion } = orgs;
  const { people } = orgs.directory;
  const { word } = program.platform.device;
  // An empty list counts as run. So nobody is told that the admin is gone unless there are people
  // listed and none of them is one.
  const isRun = people.length === 0 || people.some(({ role }) => role === "admin");
  const readiness = {
    off: undefined,
    waiting:
      "Waiting for your organisation’s backup key. It is made the next time an admin opens the organisation in Velmura.",
    restore: `This ${word} does not have this work account’s backup key. Ask your organisation’s admin for a restore code and enter it under Settings → Account → Organisation.`,
    ready: isRun
      ? "This work account’s backups are sealed under a key your organisation holds."
      : `Your organisation has no admin any more. So nobody could make you a restore code if this ${word} breaks: link another device, which keeps your chats too.`,
  };
  // What doesn't apply is undefined or false here, and the filter drops it. "No backups" has no
  // full stop of its own, so the join adds one before the next sentence.
  const sentences = [
    backupMode && backupSentence(backupMode, backupRegion),
    backupReadiness && readiness[backupReadiness],
    archiveOn &&
      "Your organisation keeps an archive of what they hold, after you leave too, and the people you write to are told.",
  ];
  return sentences
    .filter((sentence) => typeof sentence === "string")
    .map((sentence) => lang.tx(sentence))
    .reduce((line, sentence) => `${line}${line.endsWith(".") ? " " : ". "}${sentence}`);
}
