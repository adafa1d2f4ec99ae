/*
 * Draws a planned call as a card, in a chat or in the list, and offers what can be done with it.
 * The call's state in the app and the current time are turned into a status, and that status
 * decides whether the button is there and enabled. In the list a menu is added: the host's actions
 * while the call is ahead, or removal once it is over. Actions get the place they were opened
 * from, as they may finish after it is gone.
 */
import { useNow } from "#features/pings/use-now.ts";
import type { CallSchedule } from "#records/calls/call-schedule.ts";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { TextButton } from "#ui/elements/buttons/buttons.tsx";
import { GradientIcon } from "#ui/elements/buttons/gradient.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { MenuButton } from "#ui/over/popups/menu-button.tsx";
import type { MenuItem } from "#ui/over/popups/popup-menu.tsx";
import { Text, worded } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import { showEditVidovArSheet } from "./show-vidovar-sheet.ts";
import styles from "./vidovar-card.module.css";
import { vidovArStatus, vidovArWhenLine, vidovArWho } from "./vidovar-texts.ts";

interface VidovArCardProps {
  schedule: CallSchedule;
  /** It stands in a bubble, and has its colours. */
  inChat?: boolean;
}

/** A planned call: what it is, how things stand, and the way into it. */
export function VidovArCard({ schedule, inChat = false }: VidovArCardProps) {
  const { calls, navigation } = useAppState();
  const here = usePlace();
  const lang = useLang();
  const now = useNow();
  const { agenda, cancelled, gid, id, name, video } = schedule;
  // Read together with `now`, so `next` moves on as time passes as well as when the app's data
  // changes. For `call`, "own" is checked first: this device is then in that group's call, and the
  // card needs no button. "others" means that a call is known in the group without this device,
  // which turns "Start" into "Join".
  const { call, isHost, next, who } = useApp((app) => {
    const { vidovArs, group } = app.calls;
    const isOn = group.infoFor(gid) !== undefined;
    return {
      call: group.gid === gid ? ("own" as const) : isOn ? ("others" as const) : undefined,
      isHost: schedule.org === app.relayAccountId,
      next: vidovArs.nextOf(schedule, now),
      who: vidovArWho(app, schedule),
    };
  });
  const planned = { schedule, next };
  const { canStart, isOver, text, tone } = vidovArStatus(planned, call, now, lang);
  // Serves both "Start" and "Join". A returned text is a problem to show; the card may have left
  // the screen during the wait, and then nothing is shown.
  const start = useAction(async () => {
    const problem = await calls.vidovArs.startScheduledCall(schedule);
    if (problem && !here.gone) showVelmuraSnack(here, problem, { kind: "error" });
  });
  // A call without a name goes by the general word, also as the label for screen readers.
  const title = name || lang.tx("VidovAr");
  return (
    <article className={styles.card} data-in-chat={inChat} aria-label={title} data-testid={`vidovar-${id}`}>
      <div className={styles.head}>
        <GradientIcon name="event" size={20} />
        <Text verbatim maxLines={2} className={styles.name}>
          {title}
        </Text>
        <Icon name={video ? "videocam" : "call"} size={18} />
        {!inChat && (isHost || isOver) && <VidovArMenu schedule={schedule} isOver={isOver} />}
      </div>
      <Text verbatim className={styles.when} data-testid={`vidovar-when-${id}`}>
        {vidovArWhenLine(planned, now, lang)}
      </Text>
      <Text verbatim maxLines={1} className={styles.who}>
        {who}
      </Text>
      {agenda && (
        <Text verbatim maxLines={4} className={styles.agenda}>
          {agenda}
        </Text>
      )}
      <div className={styles.state}>
        <Text
          {...worded(text)}
          role="status"
          className={styles.status}
          data-tone={tone}
          data-testid={`vidovar-status-${id}`}
        />
        {!isOver && call !== "own" && (
          <button
            type="button"
            className={styles.start}
            disabled={!canStart}
            aria-busy={start.busy}
            data-testid={`vidovar-start-${id}`}
            onClick={() => start.run()}
          >
            <Icon name={video ? "videocam" : "call"} size={18} />
            <Text>{call ? "Join" : "Start"}</Text>
          </button>
        )}
      </div>
      {!cancelled && !isOver && !canStart && !call && (
        <Text className={styles.hint}>Anyone invited can start it from two minutes before.</Text>
      )}
      {inChat && (
        <div className={styles.all}>
          <TextButton
            label="All VidovArs"
            onPressed={() => navigation.openVidovArs()}
            testId={`vidovar-open-${id}`}
          />
        </div>
      )}
    </article>
  );
}

/**
 * The menus hold functions of this shape as their values, so choosing an entry is just calling it
 * with the place and the call.
 */
type Action = (here: Place, schedule: CallSchedule) => Promise<void>;

/**
 * Offered to whoever planned the call, and no longer once it is over.
 */
const hostActions: readonly MenuItem<Action>[] = [
  { value: showEditVidovArSheet, icon: "edit", tone: "accent", label: "Edit VidovAr" },
  { value: confirmCancel, icon: "eventBusy", tone: "danger", label: "Cancel VidovAr" },
];

/**
 * Offered to anybody once the call is over, the host included, in place of the host's actions.
 */
const pastActions: readonly MenuItem<Action>[] = [
  {
    // Takes the call off this user's list and, unlike cancelling, asks nothing first.
    value: ({ app }, schedule) => app.calls.vidovArs.forgetSchedule(schedule),
    icon: "deleteOutline",
    tone: "danger",
    label: "Remove",
  },
];

function VidovArMenu({ isOver, schedule }: { isOver: boolean; schedule: CallSchedule }) {
  const here = usePlace();
  return (
    <MenuButton
      entries={() => (isOver ? pastActions : hostActions)}
      onChosen={(action) => action(here, schedule)}
      testId={`vidovar-menu-${schedule.id}`}
    />
  );
}

/**
 * Asks first, because cancelling reaches everyone invited. The outcome is told only if the place
 * is still there, but the cancelling itself goes on without it.
 */
async function confirmCancel(here: Place, schedule: CallSchedule): Promise<void> {
  const sure = await velmuraConfirm(here, {
    icon: "eventBusy",
    title: "Cancel this VidovAr?",
    body: "Everyone invited gets a card saying it is cancelled, and its reminders stop.",
    confirmLabel: "Cancel VidovAr",
    danger: true,
  });
  if (!sure) return;
  // Undefined means success, so a missing problem picks both the words and the kind of the
  // message.
  const problem = await here.app.calls.vidovArs.cancelSchedule(schedule);
  if (!here.gone)
    showVelmuraSnack(here, problem ?? "VidovAr cancelled.", { kind: problem ? "error" : "success" });
}
