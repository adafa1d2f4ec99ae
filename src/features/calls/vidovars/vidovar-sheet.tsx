/*
 * Holds the form in which a call is planned or changed, with its pickers for time, repetition and
 * invitees. All fields live in one plan that changes are merged into, and nothing leaves the form
 * before it is saved. Saving checks the plan first; then an existing call is updated at once,
 * while a new one goes on to the choice of invitees and is sent to them. The sheet closes on
 * success and stays open with its input on failure.
 */
import { useState } from "react";
import type { PageProps } from "#core/pages.ts";
import { sameValues } from "#core/same-data.ts";
import { quickChoices } from "#features/pings/moments.ts";
import { pingDistance, pingWhen } from "#features/pings/time-texts.ts";
import { useNow } from "#features/pings/use-now.ts";
import { VelmuraTargetPicker } from "#features/sharing/picker/target-picker.tsx";
import {
  type CallRepeat,
  callRepeats,
  longestAgenda,
  longestName,
  repeatLabels,
} from "#records/calls/call-schedule.ts";
import type { Conversation } from "#records/conversation.ts";
import { shownName } from "#records/shown-name.ts";
import { useApp } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { VelmuraButton, VelmuraButtonBar } from "#ui/elements/buttons/buttons.tsx";
import { GradientIcon } from "#ui/elements/buttons/gradient.tsx";
import { Icon, type IconName } from "#ui/elements/icons/icon.tsx";
import type { Words } from "#ui/language/lang.ts";
import { useLang } from "#ui/language/lang-scope.tsx";
import { showVelmuraSnack, tellOutcome } from "#ui/over/notices/snacks.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { showVelmuraModal, showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";
import { VelmuraSwitchTile } from "#ui/settings/switch-tile.tsx";
import { Text } from "#ui/text/text.tsx";
import { TextField } from "#ui/text/text-field.tsx";
import { useAction } from "#ui/use-action.ts";
import { useChangedForm } from "#ui/use-changed-form.ts";
import type { VidovArSheetProps } from "./show-vidovar-sheet.ts";
import styles from "./vidovar-sheet.module.css";
import { type CallPlan, planProblem } from "./vidovars.ts";
import { pickVidovArWhen } from "./when-picker.tsx";

/** Each computer works these out by the days of its own time zone. */
const onOwnDays: readonly CallRepeat[] = ["weekdays", "monthly"];

/** Plans a call, or changes one that the user has planned. */
export function VidovArSheet({ close, existing, here }: VidovArSheetProps & PageProps) {
  const { calls, clock, contacts } = here.app;
  // The sheet's own place, while `here` is where it was opened from. `sheet.gone` tells whether
  // the form is still there after a wait; messages go to `here`, which can outlast the form.
  const sheet = usePlace();
  const lang = useLang();
  const now = useNow();
  // Worked out once, when the sheet opens, so the suggested hour doesn't move while the user
  // types. An existing call is taken as the plan with all its fields.
  const [plan, setPlan] = useState<CallPlan>(
    () =>
      existing ?? {
        name: "",
        agenda: "",
        repeat: "none",
        video: false,
        at: quickChoices["In 1 hour"]?.(clock.now()) ?? now,
      },
  );
  // The plan as it was at the start, kept by never setting it again. Comparing by values means
  // that a change which is undone counts as no change.
  const [begun] = useState(plan);
  const [problem, setProblem] = useState<string>();
  // Merges into the latest plan, not the one of this render, so two quick changes don't undo each
  // other.
  const change = (changes: Partial<CallPlan>) => setPlan((plan) => ({ ...plan, ...changes }));
  // For a weekly call first held on 3 March 2027 and opened on 25 December, `at` is still 3 March,
  // but `next` below is 29 December. Without a next occurrence, or with a newly picked time, it
  // falls back to `at`.
  const { agenda, at, name, repeat, video } = plan;
  useChangedForm(!sameValues(plan, begun));
  // As long as its time isn't changed, one that repeats is held next where its card says.
  const next = (at === existing?.at && calls.vidovArs.nextOf({ ...existing, repeat }, now)) || at;

  // The form closes only on success, so after a failure the input is still there to try again. The
  // outcome is told either way.
  function finish(failure: string | undefined, done: Words): void {
    if (!failure && !sheet.gone) close();
    tellOutcome(here, failure, done);
  }

  const save = useAction(async () => {
    // Uses the time of the press, not that of the last render, because the form may have stood
    // open for a while. A plan that is fine sets undefined, which clears an earlier problem.
    const wrong = planProblem(plan, clock.now(), existing);
    setProblem(wrong);
    if (wrong) return;
    if (existing)
      return finish(
        await calls.vidovArs.updateSchedule(existing, plan),
        "VidovAr updated; everyone invited has the new card.",
      );
    const picked = await showVelmuraModal<object, Conversation[]>(here, InviteePicker, {});
    // Leaving the picker without a choice, or losing the form in the meantime, sends nothing.
    if (!picked || sheet.gone) return;
    // A second entry decides the wording: two or more are counted, and a single one is named. The
    // name is looked up after picking, so it is the one shown now.
    const [first, second] = picked;
    const to = second
      ? (["VidovAr sent to {0} people", picked.length] as const)
      : (["VidovAr sent to {0}", first ? shownName(contacts.contactDisplay(first.contact)) : ""] as const);
    finish(await calls.vidovArs.scheduleCall(plan, picked), to);
  });

  async function pickWhen(): Promise<void> {
    // The picker starts from the next occurrence rather than the first, which may be years back
    // for a call that repeats.
    const picked = await pickVidovArWhen(here, next);
    // Compared with undefined, since a time is a number and 0 would also count as false.
    if (picked === undefined) return;
    // Once this differs from the stored start, the picked time is shown as it is and becomes the
    // new first start.
    change({ at: picked });
    setProblem(undefined);
  }

  async function pickRepeat(): Promise<void> {
    const picked = await showVelmuraSheet<{ current: CallRepeat }, CallRepeat>(
      here,
      RepeatPicker,
      { current: repeat },
      { title: "Repeat" },
    );
    // Closing the sheet without a choice keeps the old value. The start stays too, so the next
    // time shown is worked out anew from the same start with the new rule.
    if (picked) change({ repeat: picked });
  }

  return (
    <div className={styles.sheet}>
      <Text as="h3">Short name</Text>
      <TextField
        name="Short name"
        hint="e.g. Weekly sync"
        value={name}
        onChange={(name) => change({ name })}
        maxLength={longestName}
        capitalization="sentences"
        testId="vidovar-name"
      />
      <span className={styles.count}>{`${name.length}/${longestName}`}</span>
      <Text as="h3">Agenda</Text>
      <TextField
        name="Agenda"
        hint="What the call is for"
        value={agenda}
        onChange={(agenda) => change({ agenda })}
        minLines={2}
        maxLines={5}
        maxLength={longestAgenda}
        capitalization="sentences"
        testId="vidovar-agenda"
      />
      <Text as="h3">When</Text>
      <button
        type="button"
        className={styles.row}
        data-testid="vidovar-when"
        onClick={() => attempt(sheet, pickWhen)}
      >
        <GradientIcon name="event" size={20} />
        <Text verbatim data-testid="vidovar-when-text">
          {`${pingWhen(next, now, lang)} · ${pingDistance(next, now, lang)}`}
        </Text>
        <Icon name="expandMore" size={20} />
      </button>
      <VelmuraSwitchTile
        title="Video call"
        subtitle="Off: a voice call."
        value={video}
        onChanged={(video) => change({ video })}
        contentPadding={0}
        testId="vidovar-video"
      />
      <button
        type="button"
        className={styles.row}
        data-testid="vidovar-repeat"
        onClick={() => attempt(sheet, pickRepeat)}
      >
        <span className={styles.lines}>
          <Text>Repeat</Text>
          <Text className={styles.label}>{repeatLabels[repeat]}</Text>
          {onOwnDays.includes(repeat) && (
            <Text className={styles.label}>In other time zones it may fall on other days.</Text>
          )}
        </span>
        <Icon name="expandMore" size={20} />
      </button>
      {problem && (
        <Text as="p" role="alert" className={styles.problem} data-testid="vidovar-error">
          {problem}
        </Text>
      )}
      <VelmuraButtonBar
        fullWidth
        note={
          existing
            ? "Everyone already invited gets the updated card; their reminder moves with it."
            : "Each person gets the VidovAr in their chat and a reminder before it. It is kept only on the devices of the people it invites."
        }
      >
        <VelmuraButton
          {...(existing
            ? { label: "Save", icon: "check" as IconName, testId: "vidovar-save" }
            : { label: "Pick who", icon: "groupAdd" as IconName, testId: "vidovar-invite" })}
          busy={save.busy}
          onPressed={save.run}
        />
      </VelmuraButtonBar>
    </div>
  );
}

function InviteePicker({ close }: PageProps<Conversation[]>) {
  const here = usePlace();
  const targets = useApp(({ conversations }) => conversations.shareInTargets);
  // A refused choice leaves the picker open with its message, so the user can correct it. Only an
  // accepted one is handed back to the form.
  function invite(picked: Conversation[]): void {
    const problem = vidovArPickError(picked);
    if (problem) showVelmuraSnack(here, problem, { kind: "error" });
    else close(picked);
  }
  return (
    <VelmuraTargetPicker
      targets={targets}
      verb="VidovAr with"
      titleIcon="eventAvailable"
      sendIcon="eventAvailable"
      barNote="Multiple :Handles, or one group, and multiple circles."
      onSend={invite}
      testId="vidovar-picker"
    />
  );
}

/**
 * A group has to be picked alone. One group passes, and so do several entries without a group, but
 * a group with a person is refused, and so are two groups.
 */
function vidovArPickError(picked: readonly Conversation[]): string | undefined {
  const isMixed = picked.length > 1 && picked.some(({ group }) => group);
  return isMixed ? "Pick one group, or :Handles and circles." : undefined;
}

/**
 * Choosing the current value closes the sheet as well and hands the same value back, which changes
 * nothing in the plan.
 */
function RepeatPicker({ close, current }: { current: CallRepeat } & PageProps<CallRepeat>) {
  return callRepeats.map((repeat) => (
    <button
      key={repeat}
      type="button"
      className={styles.choice}
      aria-current={repeat === current}
      data-testid={`vidovar-repeat-${repeat}`}
      onClick={() => close(repeat)}
    >
      <Text>{repeatLabels[repeat]}</Text>
      {repeat === current && <Icon name="check" size={20} />}
    </button>
  ));
}
