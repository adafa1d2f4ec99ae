/*
 * Holds the cards for notifications, quick actions, double taps and the theme. Each control is
 * tied to one named setting: the hook gives the current value and a function to change it, and the
 * shared row components draw the choices and report what was picked. The lists of choices stand
 * beside the cards and pair a stored value with its label, so changing a value here changes what
 * is stored, while a label can be reworded freely.
 */
import { useAppState } from "#ui/app-scope.tsx";
import type { IconName } from "#ui/elements/icon.tsx";
import { IconOrb } from "#ui/settings/icon-orb.tsx";
import { PanelSection } from "#ui/settings/panels.tsx";
import { SettingsDropdownRow } from "#ui/settings/settings-dropdown-row.tsx";
import { SettingsRadioGroup, SettingsToggleGroup } from "#ui/settings/settings-rows.tsx";
import { VelmuraSwitchTile } from "#ui/settings/switch-tile.tsx";
import { useSetting } from "#ui/use-setting.ts";

/**
 * The constant assertion keeps "all", "bg" and "off" as exact values and not plain strings, so the
 * compiler can hold them against what the setting accepts.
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

/**
 * The values are minutes, as numbers: 60 reads as 1 Hour and 180 as 3 Hours.
 */
const reminders = [
  { value: 5, label: "5 Minutes" },
  { value: 10, label: "10 Minutes" },
  { value: 30, label: "30 Minutes" },
  { value: 60, label: "1 Hour" },
  { value: 180, label: "3 Hours" },
];

/** What the user is told of, and how much. */
export function NotificationsCard() {
  // Only the two settings with several choices are read here; each switch below reads its own.
  const [policy, choosePolicy] = useSetting("notifyPolicy");
  const [reminder, chooseReminder] = useSetting("scheduleReminderMin");
  return (
    <PanelSection padding="4px 0">
      <SettingsRadioGroup
        icon="notifications"
        title="Notify me"
        subtitle="When a message banner may appear"
        choices={policies}
        value={policy}
        onChanged={choosePolicy}
      />
      <SettingsDropdownRow
        testId="settings-vidovar-reminder"
        icon="schedule"
        title="VidovAr reminders"
        subtitle="How long before a VidovAr this device reminds you."
        choices={reminders}
        value={reminder}
        onChanged={chooseReminder}
      />
      <SettingSwitch
        setting="showMessagePreviews"
        icon="visibility"
        title="Message previews"
        subtitle={`Show message text in notifications. Decrypted on this device only — off means just "New message".`}
      />
      <SettingSwitch
        setting="showNotifAvatars"
        icon="person"
        title="Sender photo on notifications"
        subtitle="Show the sender's picture on the card. Off means the app logo — useful if others can see your lock screen."
      />
      <SettingSwitch
        setting="richPreviews"
        icon="lock"
        title="Rich lock-screen previews"
        subtitle={`Lets your phone show sender + text while the app is closed, via a separate preview key (message bodies keep full ratchet protection). Off = just "New message", and your own sends carry no previews.`}
      />
    </PanelSection>
  );
}

interface SettingSwitchProps {
  /**
   * Limited to settings that are simply on or off, because the value goes straight to a switch.
   */
  setting: "showMessagePreviews" | "showNotifAvatars" | "richPreviews";
  icon: IconName;
  title: string;
  subtitle: string;
}

/**
 * Ties one switch to one setting. The title and subtitle are passed on untouched, while the
 * setting's name and the icon are taken out, as the tile gets a value and a finished icon instead.
 */
function SettingSwitch({ setting, icon, ...texts }: SettingSwitchProps) {
  const [value, choose] = useSetting(setting);
  const look = { secondary: <IconOrb name={icon} size={42} />, contentPadding: 0 };
  return <VelmuraSwitchTile {...look} {...texts} value={value} onChanged={choose} />;
}

/**
 * The ids are what the setting stores, and they are also what each toggle is looked up by.
 */
const quickActions = [
  { id: "react", label: "React", icon: "addReaction" },
  { id: "reply", label: "Reply", icon: "reply" },
  { id: "forward", label: "Forward", icon: "forward" },
] as const;

/** What stands beside each message, for those who use it often. */
export function QuickActionsCard() {
  const [chosen, choose] = useSetting("quickActions");
  // Works out the whole new set from the one last drawn, and stores it in a single step.
  const turn = (id: string, on: boolean) => {
    // The action is taken out first in either case, so turning on one that is already there can't
    // double it. With reply and forward chosen, turning react on gives reply, forward, react, and
    // turning reply off leaves forward.
    const others = [...chosen].filter((action) => action !== id);
    // A new set is handed over and the old one stays unchanged, so the change can be told by
    // comparing the two.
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
 * Off is a choice like the others and has a stored value, so the dropdown has an entry to show
 * when no action is set.
 */
const doubleTaps = [
  { value: "off", label: "Off" },
  { value: "forward", label: "Forward" },
  { value: "copy", label: "Copy" },
  { value: "share", label: "Share" },
] as const;

export function DoubleTapCard() {
  // One action at most can be held here, unlike the quick actions, which are a set.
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

/**
 * System is stored as such and not as the light or dark it currently amounts to, so the choice can
 * go on following the device.
 */
const themeModes = [
  { value: "system", label: "System", icon: "brightnessAuto" },
  { value: "light", label: "Light", icon: "lightMode" },
  { value: "dark", label: "Dark", icon: "darkMode" },
] as const;

export function ThemeSelector() {
  // The platform's word for the device goes into the subtitle, so the sentence fits where the app
  // runs.
  const { word } = useAppState().program.platform.device;
  const [mode, choose] = useSetting("themeMode");
  return (
    <SettingsRadioGroup
      icon="contrast"
      title="Default Themes"
      subtitle={`System follows your ${word}; Light and Dark stay put`}
      choices={themeModes}
      value={mode}
      onChanged={choose}
    />
  );
}
