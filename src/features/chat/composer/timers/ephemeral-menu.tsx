/*
 * Shows the menu of ways to make messages vanish, and carries out what is tapped there. Two of its
 * lines close the menu with a Timer, and showEphemeralMenu then opens the sheet that asks for the
 * seconds. The other two are switches, which change their state in place and don't close the menu.
 * The next message's timer and view-once are held in the draft's one-shot settings, the bar on
 * saving in the app's outgoing state, and the chat's timer in the app's disappearing state.
 */
import type { PageProps } from "#core/pages.ts";
import { disappearLabel } from "#features/messaging/chats/disappearing.ts";
import { useApp } from "#ui/app-scope.tsx";
import type { Place } from "#ui/over/place.ts";
import { SheetLine } from "#ui/over/sheets/sheet-line.tsx";
import { showVelmuraModal } from "#ui/over/sheets/sheets.tsx";
import { Text } from "#ui/text/text.tsx";
import type { Visit } from "../../visit.ts";
import { useVisit, useVisitState, VisitScope } from "../../visit-scope.tsx";
import { showDisappearingSheet } from "./disappearing-sheet.tsx";
import styles from "./timer-sheet.module.css";
import { pickTimer, TimerMenu } from "./timer-sheet.tsx";
import { messageTimers } from "./timers.ts";

type Timer = "message" | "chat";

/** All the ways in which what the user writes can be made not to last. */
export async function showEphemeralMenu(here: Place, visit: Visit): Promise<void> {
  // The second sheet opens only once this one has given its answer. An undefined answer matches
  // neither test below, so nothing follows.
  const timer = await showVelmuraModal(here, EphemeralMenu, { visit }, { menu: true });
  if (timer === "message") await pickMsgTtl(here, visit);
  if (timer === "chat") await showDisappearingSheet(here, visit.conversation);
}

async function pickMsgTtl(here: Place, { draft: { oneShot } }: Visit): Promise<void> {
  const msgTtlSec = await pickTimer(here, {
    title: "Disappear this message",
    note: "Only THIS message self-destructs after the timer, on both sides — separate from the whole-chat timer.",
    choices: messageTimers,
    current: oneShot.armed.msgTtlSec,
    single: true,
  });
  // Choosing Off arms 0 here, which replaces a timer armed before. Only undefined leaves the armed
  // one as it was.
  if (msgTtlSec !== undefined) oneShot.arm({ msgTtlSec });
}

function EphemeralMenu({ visit, close }: { visit: Visit } & PageProps<Timer>) {
  // The visit comes in as a prop, and the scope passes it on to Lines, which reads it through
  // hooks.
  return (
    <VisitScope value={visit}>
      <TimerMenu title="Disappearing & view-once">
        <Lines close={close} />
      </TimerMenu>
    </VisitScope>
  );
}

function Lines({ close }: PageProps<Timer>) {
  const { app, conversation, draft } = useVisitState();
  const { msgTtlSec, viewOnce } = useVisit(() => draft.oneShot.armed);
  const chatTimer = useApp(({ disappearing }) => disappearing.disappearForId(conversation.contact.id));
  const noSave = useApp(({ outgoing }) => outgoing.armNoSave);
  return (
    <>
      <SheetLine
        icon="timerOutlined"
        label="Disappear message"
        subtitle="Only the next message self-destructs on a timer"
        trailing={<TimerLabel seconds={msgTtlSec} />}
        onTap={() => close("message")}
      />
      <SheetLine
        icon="hourglassBottom"
        label="Disappear chat"
        subtitle="Every new message in this chat vanishes on a timer"
        trailing={<TimerLabel seconds={chatTimer} />}
        onTap={() => close("chat")}
      />
      <SheetLine
        icon="localFireDepartment"
        label="View once"
        subtitle="Next photo/video opens once in their Velmura, then burns"
        on={viewOnce}
        onTap={() => draft.oneShot.arm({ viewOnce: !viewOnce })}
        testId="ephemeral-view-once"
      />
      <SheetLine
        icon="lock"
        label="Don’t allow saving"
        subtitle="Your next message — text or media — can’t be saved, shared, forwarded or copied in their app. On a computer, screenshots and screen recording can’t be blocked."
        on={noSave}
        onTap={() => {
          // Read anew at the tap, not taken from noSave, which holds the value of the last
          // drawing.
          app.outgoing.armNoSave = !app.outgoing.armNoSave;
        }}
        testId="ephemeral-no-save"
      />
    </>
  );
}

function TimerLabel({ seconds }: { seconds: number }) {
  // For 0, which is Off, this gives false, and React draws nothing for it.
  return seconds > 0 && <Text className={styles.timer}>{disappearLabel(seconds)}</Text>;
}
