/*
 * Lets the user pick contacts in a sheet and adds them to an existing group. The sheet only
 * collects account ids and hands them back through close; the function that opened it then asks
 * the group admin to add them and shows how it went.
 */
import { useState } from "react";
import type { PageProps } from "#core/pages.ts";
import type { Contact, Conversation } from "#records/conversation.ts";
import { VelmuraButton, VelmuraButtonBar } from "#ui/elements/buttons/buttons.tsx";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { SheetGrabber, showVelmuraModal } from "#ui/over/sheets/sheets.tsx";
import { Text } from "#ui/text/text.tsx";
import styles from "./add-members-sheet.module.css";
import { showOutcome } from "./group-questions.ts";
import { PeoplePicker } from "./people-picker.tsx";

interface Candidates {
  people: readonly Contact[];
}

export async function showAddMembersSheet(here: Place, conversation: Conversation): Promise<void> {
  // With nobody left to add, a snack says so and no sheet opens.
  const people = here.app.groups.admin.groupAddEligibleContacts(conversation);
  if (people.length === 0) return showVelmuraSnack(here, "Everyone you can add is already a member");
  const chosen = await showVelmuraModal<Candidates, readonly string[]>(here, AddMembersSheet, { people });
  // Covers both a sheet closed without a choice and the button pressed with nobody picked, as the
  // button isn't disabled.
  if (!chosen?.length) return;
  // One person has a fixed wording; with three, the number fills the gap: "Added 3 members".
  await showOutcome(here, (admin) => admin.groupAddMembers(conversation, chosen), {
    done: chosen.length === 1 ? "Added 1 member" : ["Added {0} members", chosen.length],
    failed: "Could not add members",
  });
}

function AddMembersSheet({ people, close }: Candidates & PageProps<readonly string[]>) {
  const [picked, setPicked] = useState<readonly string[]>([]);
  return (
    <div className={styles.sheet}>
      <SheetGrabber />
      <Text as="h2">Add members</Text>
      <div className={styles.people} data-scrolls>
        <PeoplePicker people={people} picked={picked} onChanged={setPicked} avatarSize={36} />
      </div>
      <div className={styles.button}>
        <VelmuraButtonBar>
          <VelmuraButton label="Add to group" onPressed={() => close(picked)} />
        </VelmuraButtonBar>
      </div>
    </div>
  );
}
