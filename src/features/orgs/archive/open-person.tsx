import type { PageProps } from "#core/pages.ts";
import type { Lang } from "#ui/language/lang.ts";
import type { Place } from "#ui/over/place.ts";
import { SheetLine } from "#ui/over/sheets/sheet-line.tsx";
import { showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";
import type { OrgPerson } from "../records/person.ts";
import { makeRestoreCode } from "../screen/admin-flows.tsx";
import { personLabel } from "../screen/texts.ts";
import { showOrgArchive } from "./show-archive.ts";

type Choice = "archive" | "code";

/** What an admin can do with the backups of a member. */
export async function openPerson(here: Place, person: OrgPerson, lang: Lang): Promise<void> {
  const choice = here.app.orgs.archiveOn
    ? await showVelmuraSheet<object, Choice>(
        here,
        PersonSheet,
        {},
        { title: ["{0}", personLabel(person, lang)], menu: true },
      )
    : "code";
  if (here.gone) return;
  if (choice === "archive") await showOrgArchive(here, person);
  if (choice === "code") await makeRestoreCode(here, person, lang);
}

function PersonSheet({ close }: PageProps<Choice>) {
  return (
    <>
      <SheetLine
        icon="archive"
        label="Open their archive"
        testId="org-person-archive"
        onTap={() => close("archive")}
      />
      <SheetLine
        icon="key"
        label="Make a restore code"
        testId="org-person-code"
        onTap={() => close("code")}
      />
    </>
  );
}
