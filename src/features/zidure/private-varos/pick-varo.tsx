/*
 * Takes an admin from the choice of a Varo to the result: it gathers the candidates, shows them in
 * a sheet, hands the chosen one to cascadeEcho and reports the outcome in a snack. PickVaro is the
 * content of that sheet, and the conversation it closes with is what the waiting function gets
 * back.
 */
import type { PageProps } from "#core/pages.ts";
import type { Conversation } from "#records/conversation.ts";
import { isMember } from "#records/group.ts";
import { verbatim } from "#ui/language/lang.ts";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { SheetLine } from "#ui/over/sheets/sheet-line.tsx";
import { showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";
import { Text } from "#ui/text/text.tsx";
import styles from "./private-varos.module.css";

/** Lets an admin choose the private Varo that all members of a group are to follow. */
export async function pickEchoForGroup(here: Place, conversation: Conversation): Promise<void> {
  const { relayAccountId: me, zidure } = here.app;
  const { privateVaros } = zidure;
  // Following is enough here; the user needn't be an admin of the Varo.
  const varos = privateVaros.echoConvos.filter(({ group }) => isMember(group, me) && !group?.ended);
  if (varos.length === 0)
    return showVelmuraSnack(here, "Follow a Varo first (Zidure tab) — then you can bring this group along.");
  const chosen = await showVelmuraSheet<Varos, Conversation>(
    here,
    PickVaro,
    { varos },
    {
      title: "Make this group follow…",
    },
  );
  // Nothing is chosen when the sheet is dismissed, and the place may have gone while it was open.
  if (!chosen || here.gone) return;
  // Gives undefined on success and otherwise a text for the user. It checks by itself that the
  // user is an admin of the group.
  const problem = await privateVaros.cascadeEcho(conversation, chosen);
  if (problem) showVelmuraSnack(here, problem, { kind: "error" });
  else showVelmuraSnack(here, ["Group now follows {0}", nameOf(chosen)], { kind: "success" });
}

interface Varos {
  varos: readonly Conversation[];
}

function PickVaro({ varos, close }: Varos & PageProps<Conversation>) {
  return (
    <>
      <Text as="p" className={styles.about}>
        Every member's device follows on its next sync, labelled via this group. Each member can unfollow with
        one tap, and that choice is remembered.
      </Text>
      {varos.map((varo) => (
        <SheetLine
          key={varo.contact.id}
          icon="graphicEq"
          label={verbatim(nameOf(varo))}
          subtitle={verbatim(varo.group?.name ?? "")}
          testId={`pick-varo-${varo.contact.id}`}
          onTap={() => close(varo)}
        />
      ))}
    </>
  );
}

function nameOf({ group }: Conversation): string {
  return `:::${group?.echo?.hd ?? ""}`;
}
