import { SettingsDropdownRow } from "#ui/settings/settings-dropdown-row.tsx";
import { SettingsRadioGroup } from "#ui/settings/settings-rows.tsx";
import { useSetting } from "#ui/use-setting.ts";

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

const reminders = [
  { value: 5, label: "5 Minutes" },
  { value: 10, label: "10 Minutes" },
  { value: 30, label: "30 Minutes" },
  { value: 60, label: "1 Hour" },
  { value: 180, label: "3 Hours" },
];

export function ReminderDropdown() {
  const [reminder, chooseReminder] = useSetting("scheduleReminderMin");
  return (
    <SettingsDropdownRow
      testId="settings-vidovar-reminder"
      icon="schedule"
      title="VidovAr reminders"
      subtitle="How long before a VidovAr this device reminds you."
      choices={reminders}
      value={reminder}
      onChanged={chooseReminder}
    />
  );
}
