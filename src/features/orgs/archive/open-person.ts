import type { Lang } from "#ui/language/lang.ts";
import type { Place } from "#ui/over/place.ts";
import { showChoices } from "#ui/over/sheets/choice-sheet.tsx";
import type { OrgPerson } from "../records/person.ts";
import { makeRestoreCode } from "../screen/admin-flows.tsx";
import { personLabel } from "../screen/texts.ts";
import { showOrgArchive } from "./show-archive.ts";

const choices = [
  { value: "archive", icon: "archive", label: "Open their archive", testId: "org-person-archive" },
  { value: "code", icon: "key", label: "Make a restore code", testId: "org-person-code" },
] as const;

/** What an admin can do with the backups of a member. */
export async function openPerson(here: Place, person: OrgPerson, lang: Lang): Promise<void> {
  const choice = here.app.orgs.archiveOn
    ? await showChoices(here, { title: personLabel(person, lang), verbatim: true, choices })
    : "code";
  if (here.gone) return;
  if (choice === "archive") await showOrgArchive(here, person);
  if (choice === "code") await makeRestoreCode(here, person, lang);
}
