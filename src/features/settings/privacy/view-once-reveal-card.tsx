/*
 * Lets the user choose whether an opened view-once message stays until it is closed or closes
 * after a set time. One stored number carries both: 0 means "Once closed", and above 0 it is the
 * timer in seconds. The card and its Timer store through the same set function, but the Timer does
 * so only once the user confirms a valid time.
 */
import { useState } from "react";
import { useApp } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { TextButton } from "#ui/elements/buttons/buttons.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { SettingsRadioGroup } from "#ui/settings/settings-rows.tsx";
import { Text } from "#ui/text/text.tsx";
import { TextField } from "#ui/text/text-field.tsx";
import { secondsOf, typedTimeOf } from "./reveal-time.ts";
import styles from "./view-once-reveal-card.module.css";

const choices = [
  { value: "closed", label: "Once closed", subtitle: "It stays open until you close it" },
  { value: "custom", label: "Custom timer", subtitle: "It closes by itself after a time you set" },
] as const;

/** How long a message that can be viewed once stays open. */
export function ViewOnceRevealCard() {
  const here = usePlace();
  const inForce = useApp(({ settings }) => settings.viewOnceRevealSec);
  // Keeps "Custom timer" chosen while no time is set yet.
  const [custom, setCustom] = useState(false);
  const set = (seconds: number) => attempt(here, () => here.app.settings.setViewOnceRevealSec(seconds));

  function choose(choice: "closed" | "custom"): void {
    // Choosing the timer stores nothing yet, as there may be no time. Going back must reset the
    // flag as well as store 0, or the group would still show "custom".
    setCustom(choice === "custom");
    if (choice === "closed") set(0);
  }

  return (
    <SettingsRadioGroup
      icon="localFireDepartment"
      danger
      title="View-once closes after"
      subtitle="A view-once photo, video or note closes by itself after this long. It burns when it closes, as always."
      choices={choices}
      value={inForce > 0 || custom ? "custom" : "closed"}
      onChanged={choose}
      extras={new Map([["custom", <Timer key="timer" inForce={inForce} set={set} />]] as const)}
    />
  );
}

function Timer({ inForce, set }: { inForce: number; set: (seconds: number) => void }) {
  // Read once, when the timer first appears, so a later change of inForce doesn't overwrite what
  // is being typed. 90 in force starts as 1 and 30.
  const [typed, setTyped] = useState(() => typedTimeOf(inForce));
  const seconds = secondsOf(typed);
  // Guards both the Set button and Enter. With 90 in force, 1 and 30 offer nothing to set, 2 and 0
  // offer 120, and 1 and 75 give undefined.
  const isNew = seconds !== undefined && seconds !== inForce;
  const confirm = () => isNew && set(seconds);
  // Called as a function, not used as a component: a component defined in here would be a new type
  // at each render, and React would remount the input and lose its focus.
  const field = (part: keyof typeof typed, name: string, testId: string) => (
    <div className={styles.field}>
      <Text aria-hidden="true">{name}</Text>
      <TextField
        name={name}
        testId={testId}
        value={typed[part]}
        onChange={(text) => setTyped({ ...typed, [part]: text })}
        limit={(_, text) => text.replace(/\D/g, "")}
        onEnter={confirm}
        keyboardType="numeric"
        maxLength={3}
        plain
      />
    </div>
  );
  return (
    <div className={styles.timer}>
      {field("minutes", "Minutes", "view-once-min")}
      {field("seconds", "Seconds", "view-once-sec")}
      {isNew && <TextButton label="Set" onPressed={confirm} testId="view-once-set" />}
    </div>
  );
}
