/*
 * Two choices for the Notifications page: when a message banner may appear, and how long before a
 * VidovAr to remind. The policy is read and written by `useSetting`. The reminder is read from the
 * settings too, but changed through the calls feature.
 */
import { reminderLeads } from "#features/calls/vidovars/reminder-leads.ts";
import { useApp } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { SettingsDropdownRow } from "#ui/settings/settings-dropdown-row.tsx";
import { SettingsRadioGroup } from "#ui/settings/settings-rows.tsx";
import { useSetting } from "#ui/use-setting.ts";

/**
 * The values are what is stored in `notifyPolicy`, so a label can be reworded freely while a value
 * can't.
 */
const policies = [
  {
    value: "all",
    label: "All messages",
    subtitle: "Banner for every message — except the chat you are viewing right now.",
  },
  {
    value: "bg",
    label: "Only when app is closed",
    subtitle: "No banners while Velmura is open on screen.",
  },
  { value: "off", label: "Off", subtitle: "No message banners at all. Calls still ring." },
] as const;

export function NotifyPolicySelector() {
  const [policy, choosePolicy] = useSetting("notifyPolicy");
  return (
    <SettingsRadioGroup
      icon="notifications"
      title="Notify me"
      subtitle="When a message banner may appear"
      choices={policies}
      value={policy}
      onChanged={choosePolicy}
    />
  );
}

/**
 * Turns the pairs of value and label into choices once, when the module loads, in the order in
 * which `reminderLeads` gives them.
 */
const reminders = Array.from(reminderLeads, ([value, label]) => ({ value, label }));

/**
 * The change goes through `vidovArs` and not straight into the setting, and `attempt` runs it with
 * the place at hand.
 */
export function ReminderDropdown() {
  const here = usePlace();
  const reminder = useApp(({ settings }) => settings.scheduleReminderMin);
  return (
    <SettingsDropdownRow
      testId="settings-vidovar-reminder"
      icon="schedule"
      title="VidovAr reminders"
      subtitle="How long before a VidovAr this device reminds you."
      choices={reminders}
      value={reminder}
      onChanged={(minutes) => attempt(here, () => here.app.calls.vidovArs.setScheduleReminderMin(minutes))}
    />
  );
}
