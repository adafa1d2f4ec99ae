/*
 * Lists a community's invite codes by state, unused, used and revoked, and lets a Conductor make,
 * copy, show and revoke them. The list is fetched on opening and kept in local state, which is
 * replaced only by a fetch that succeeded. Making and revoking don't touch that state themselves:
 * they ask the service, tell the outcome and then fetch the list again. Two busy marks are kept
 * apart, one for making codes and one for each code being revoked.
 */
import { useState } from "react";
import { day } from "#core/durations.ts";
import { copyText } from "#ui/copy-text.ts";
import { IconButton } from "#ui/elements/buttons/icon-button.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { type Lang, verbatim, type Words } from "#ui/language/lang.ts";
import { useLang } from "#ui/language/lang-scope.tsx";
import { dayLabel } from "#ui/language/time-labels.ts";
import { RowsInSight } from "#ui/lists/rows-in-sight.tsx";
import { velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import { tellOutcome } from "#ui/over/notices/snacks.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import { v4TagOf } from "../../avatars/marks.ts";
import { WaveMark } from "../../avatars/wave-mark.tsx";
import { V4Hairline } from "../../elements/forms/rules.tsx";
import { V4CapsuleButton } from "../../elements/forms/v4-buttons.tsx";
import { V4Empty } from "../../elements/pages/v4-empty.tsx";
import { Waiting } from "../../elements/pages/waiting.tsx";
import { ToolPage } from "../elements/tool-page.tsx";
import type { InviteCodeRow } from "../joining/invites.ts";
import { codeTerm, showCode } from "./code-sheet.tsx";
import { chooseNumber } from "./number-sheet.tsx";
import { ToolRow } from "./tool-row.tsx";
import styles from "./tools.module.css";
import { useActs } from "./use-acts.ts";
import { useFetched } from "./use-fetched.ts";

/** The codes that each let one person into a community, with nobody approving. */
export function InviteCodes({ community }: { community: string }) {
  const here = usePlace();
  const lang = useLang();
  const { invites } = here.app.zidure.communities;
  // What was listed before stays when the list can't be had again.
  const [rows, setRows] = useState<readonly InviteCodeRow[]>();
  // The whole result is returned even when it holds an error, as the page needs its error text
  // while there are no rows, and its max for the heading.
  const { busy, reload, value } = useFetched(async () => {
    const list = await invites.listCodes(community);
    if (list.error === undefined) setRows(list.rows);
    return list;
  });
  // Tracks revoking by the code's h, so that one row can be busy while the others stay usable.
  const acts = useActs();

  // Takes both choices as arguments, so the button turns busy once they are made and not while the
  // sheets are open.
  const make = useAction(async (days: number, count: number) => {
    const { codes, error } = await invites.makeCodes(community, days, count);
    // The number told is that of the codes that came back, not the number asked for.
    tellOutcome(here, error, ["{0} codes made", codes.length]);
    // Read anew also when it failed: the codes may be there without an answer.
    if (!here.gone) await reload();
  });
  // Two questions in a row, the term first. Closing either sheet without a choice ends it with
  // nothing made.
  async function askAndMake(): Promise<void> {
    const days = await chooseNumber(here, "How long each code lets someone in", {
      choices: [
        [30, "For 30 days", "timer"],
        [365, "For 365 days", "timer"],
        [0, "No end date", "allInclusive"],
      ],
    });
    // Compared with undefined and not tested for truth, because 0 is a real choice: "No end date".
    // The place may also have gone while the sheet was open.
    if (days === undefined || here.gone) return;
    // The label is chosen by number, so that 1 gives "1 code" and 10 gives "10 codes".
    const count = await chooseNumber(here, "How many codes", {
      choices: [1, 10, 50, 100].map((count) => [count, count === 1 ? "1 code" : `${count} codes`, "key"]),
    });
    if (count !== undefined && !here.gone) await make.run(days, count);
  }

  // Asks first, since a revoked code can't be used afterwards. The row is marked busy only after
  // the confirmation.
  async function revoke({ h }: InviteCodeRow): Promise<void> {
    const confirmed = await velmuraConfirm(here, {
      icon: "block",
      title: "Revoke this code?",
      body: "Nobody can use it after this. A code someone has already used is not changed.",
      confirmLabel: "Revoke",
      danger: true,
    });
    if (!confirmed) return;
    // The reload runs inside the act, so the row stays busy until the fresh list has been asked
    // for and not just until the service has answered.
    await acts.run(h, async () => {
      tellOutcome(here, await invites.revokeCode(community, h), "Revoked");
      if (!here.gone) await reload();
    });
  }

  const refresh = { busy, onRefresh: reload };
  // No list has been had yet. With no error that means waiting; with one, its text is shown and
  // the refresh stays at hand for another try. Once rows exist, a later error doesn't bring this
  // page back.
  if (!rows)
    return (
      <ToolPage title="Invite codes" refresh={refresh}>
        {value?.error === undefined ? (
          <Waiting />
        ) : (
          <V4Empty icon="cloudOff" title="Could not load the codes" text={value.error} />
        )}
      </ToolPage>
    );

  // A code in a state other than the three below is in none of the groups.
  const inState = (state: string) => rows.filter((row) => row.state === state);
  const unused = inState("new");
  const used = inState("used");
  const revoked = inState("revoked");
  // Codes whose text isn't known on this device are left out. Each of the others becomes one line,
  // the code and its term with a tab between, which pastes into two columns of a spreadsheet.
  const copyable = unused.flatMap(({ code, days }) => (code ? `${code}\t${lang.say(codeTerm(days))}` : []));
  const copyAll = () => copyText(here, copyable.join("\n"));
  // A limit of 0 stands for none known, and the heading then shows the bare count. With 3 unused
  // codes and a max of 100 it reads "3 / 100", without a max just "3".
  const most = value?.max ?? 0;
  // "Copy all unused" needs at least two copyable codes. A row without its code can't be tapped,
  // as there is nothing to show, but it can still be revoked, since that goes by h. The groups for
  // used and revoked codes appear only when they have rows, while "Unused" keeps its heading and
  // says that there are none.
  return (
    <ToolPage title="Invite codes" refresh={refresh}>
      <div className={styles.page}>
        <Text as="p" className={styles.about}>
          Each code lets one person in, once, for the time you choose, with nobody approving. Give them to the
          people you want here.
        </Text>
        <div className={styles.buttons}>
          <V4CapsuleButton
            label="Make codes"
            icon="add"
            filled
            busy={make.busy}
            onPressed={() => void askAndMake()}
            testId="v4-codes-make"
          />
          {copyable.length > 1 && <CopyAll onCopy={copyAll} />}
        </div>
      </div>
      <Heading name="Unused" count={most > 0 ? `${unused.length} / ${most}` : `${unused.length}`} />
      {unused.length === 0 && (
        <Text as="p" className={styles.none}>
          No unused codes.
        </Text>
      )}
      <RowsInSight name="Unused" items={unused} keyOf={({ h }) => h}>
        {(row, tabIndex) => (
          <ToolRow
            leading={<Icon name="key" />}
            {...nameOf(row)}
            lines={[lang.say(codeTerm(row.days))]}
            onTap={row.code === undefined ? undefined : () => void showCode(here, community, row)}
            control={
              <IconButton
                icon="block"
                label="Revoke"
                aria-disabled={acts.busy.has(row.h)}
                tabIndex={tabIndex}
                onClick={() => void revoke(row)}
              />
            }
            tabIndex={tabIndex}
            testId={`v4-code-${row.h}`}
          />
        )}
      </RowsInSight>
      {used.length > 0 && (
        <>
          <V4Hairline />
          <Heading name="Used" count={`${used.length}`} />
          <RowsInSight name="Used" items={used} keyOf={({ h }) => h}>
            {(row, tabIndex) => <UsedRow row={row} lang={lang} tabIndex={tabIndex} />}
          </RowsInSight>
        </>
      )}
      {revoked.length > 0 && (
        <>
          <V4Hairline />
          <Heading name="Revoked" count={`${revoked.length}`} />
          <RowsInSight name="Revoked" items={revoked} keyOf={({ h }) => h}>
            {(row, tabIndex) => (
              <ToolRow
                leading={<Icon name="block" />}
                {...nameOf(row)}
                lines={[lang.say(codeTerm(row.days))]}
                tabIndex={tabIndex}
              />
            )}
          </RowsInSight>
        </>
      )}
    </ToolPage>
  );
}

/**
 * A component of its own because of its hook: in InviteCodes it would have to stand before the
 * early return, where the codes to copy aren't worked out yet.
 */
function CopyAll({ onCopy }: { onCopy: () => Promise<void> }) {
  const copy = useAction(onCopy);
  return <V4CapsuleButton label="Copy all unused" icon="contentCopy" onPressed={copy.run} />;
}

/**
 * The name is translated before it is put in capitals, so the lookup sees the text as written in
 * the code.
 */
function Heading({ name, count }: { name: string; count: string }) {
  const lang = useLang();
  return (
    <Text verbatim as="h2" className={styles.heading}>
      {`${lang.tx(name).toUpperCase()} · ${count}`}
    </Text>
  );
}

/**
 * Gets lang handed down from the page instead of asking for it in each row.
 */
function UsedRow({ row, lang, tabIndex }: { row: InviteCodeRow; lang: Lang; tabIndex: number }) {
  const { code, days, usedAt, usedBy } = row;
  const tag = usedBy === undefined ? undefined : v4TagOf(usedBy);
  // The term runs from the day of use, not from when the code was made: one for 30 days ends at
  // usedAt plus 30 times day. With 0 days, or with no known time of use, it reads "No end date".
  const on = `${lang.tx("Used:")} ${usedAt === undefined ? "" : dayLabel(usedAt, lang)}`;
  const term =
    days <= 0 || usedAt === undefined
      ? lang.tx("No end date")
      : `${lang.tx("Until:")} ${dayLabel(usedAt + days * day, lang)}`;
  // The title falls back in steps: the code, else the first four characters of the user's tag,
  // else a dash.
  return (
    <ToolRow
      leading={tag ? <WaveMark mark={tag} size={32} /> : <Icon name="personOutline" />}
      title={verbatim(code ?? tag?.slice(0, 4) ?? "—")}
      lines={[`${on} · ${term}`]}
      tabIndex={tabIndex}
    />
  );
}

/**
 * The result is spread into a ToolRow, so its keys must be named as that row's props are.
 */
function nameOf({ code }: InviteCodeRow): { title: Words; unknown: boolean } {
  return code === undefined
    ? { title: "Made on another device", unknown: true }
    : { title: verbatim(code), unknown: false };
}
