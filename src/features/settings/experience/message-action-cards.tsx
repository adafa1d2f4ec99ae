/*
 * Two cards for the page of message actions. The first keeps a set of shortcuts, the second a
 * single choice, and both read and write their setting through `useSetting`.
 */
import { useAppState } from "#ui/app-scope.tsx";
import { SettingsDropdownRow } from "#ui/settings/settings-dropdown-row.tsx";
import { SettingsToggleGroup } from "#ui/settings/settings-rows.tsx";
import { useSetting } from "#ui/use-setting.ts";

/**
 * The ids are what the setting stores; the labels are only for the eye.
 */
const quickActions = [
  { id: "react", label: "React", icon: "addReaction" },
  { id: "reply", label: "Reply", icon: "reply" },
  { id: "forward", label: "Forward", icon: "forward" },
] as const;

/** What stands beside each message, for those who use it often. */
export function QuickActionsCard() {
  const { settings } = useAppState();
  const [chosen, choose] = useSetting("quickActions");
  // Takes the id out first and, if it is turned on, puts it back at the end, so the set is in the
  // order of switching on. React, Forward and Reply turned on and React off again leaves forward,
  // reply.
  const turn = (id: string, on: boolean) => {
    // What is drawn may be older than the last tap.
    const others = [...settings.quickActions].filter((action) => action !== id);
    choose(new Set(on ? [...others, id] : others));
  };
  return (
    <SettingsToggleGroup
      icon="bolt"
      title="Quick actions"
      subtitle="Shortcut icons beside message bubbles. Off by default — everything here is always on the ⌄ menu of any message, so switch on only what you reach for."
      toggles={quickActions}
      isOn={(id) => chosen.has(id)}
      onChanged={turn}
    />
  );
}

/**
 * "off" is a value like the others, so the setting needs no empty state.
 */
const doubleTaps = [
  { value: "off", label: "Off" },
  { value: "forward", label: "Forward" },
  { value: "copy", label: "Copy" },
  { value: "share", label: "Share" },
] as const;

export function DoubleTapCard() {
  const [action, choose] = useSetting("doubleTapAction");
  return (
    <SettingsDropdownRow
      testId="settings-double-tap"
      icon="touchApp"
      title="Double-tap a message"
      subtitle="One quick action on any message bubble. Off keeps a single tap instant."
      choices={doubleTaps}
      value={action}
      onChanged={choose}
    />
  );
}
