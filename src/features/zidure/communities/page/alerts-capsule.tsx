/*
 * Shows the alert level of a community on a button and lets the user change it in a sheet. The
 * level is read from the memberships, the sheet resolves with the tapped level, and `setAlerts`
 * stores it there. No copy is held in component state, so the button follows the stored value.
 */
import type { PageProps } from "#core/pages.ts";
import { useApp } from "#ui/app-scope.tsx";
import { Icon, type IconName } from "#ui/elements/icons/icon.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { TipButton } from "#ui/over/notices/tip-button.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { SheetLine } from "#ui/over/sheets/sheet-line.tsx";
import { showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";
import { SettingsRadioMark } from "#ui/settings/settings-choice.tsx";
import { Text } from "#ui/text/text.tsx";
import type { AlertLevel } from "../members/memberships.ts";
import styles from "./community-page.module.css";

/**
 * The record type demands an entry for each `AlertLevel`, so a new level fails to compile until it
 * is described here. The order of the entries is the order of the lines in the sheet; `short` goes
 * on the button and `label` in the sheet.
 */
const levels: Readonly<Record<AlertLevel, { icon: IconName; short: string; label: string; about?: string }>> =
  {
    all: { icon: "notificationsActive", short: "All", label: "All new posts" },
    popular: {
      icon: "localFireDepartment",
      short: "Popular",
      label: "Popular posts",
      about: "Only posts others are taking to",
    },
    off: { icon: "notificationsOff", short: "Off", label: "Off" },
  };

/** Lets the user choose of which posts of a community they want to hear. */
export function V4AlertsCapsule({ community }: { community: string }) {
  const here = usePlace();
  const level = useApp(({ zidure }) => zidure.communities.memberships.alertsOf(community));
  const { icon, short } = levels[level];
  const lang = useLang();
  async function choose(): Promise<void> {
    const chosen = await showVelmuraSheet<{ level: AlertLevel }, AlertLevel>(
      here,
      AlertsSheet,
      { level },
      {
        title: "Alerts",
      },
    );
    // Without a chosen level the stored one stays as it was. "off" is a non-empty string, so it
    // passes this check like the others.
    if (chosen) here.app.zidure.communities.memberships.setAlerts(community, chosen);
  }
  return (
    <TipButton
      label="Alerts"
      aria-label={`${lang.tx("Alerts")}: ${lang.tx(short)}`}
      className={styles.alerts}
      data-testid="v4-c-alerts"
      onClick={choose}
    >
      <Icon name={icon} size={18} />
      <Text data-testid="v4-c-alerts-on">{short}</Text>
      <Icon name="expandMore" size={18} />
    </TipButton>
  );
}

function AlertsSheet({ level, close }: { level: AlertLevel } & PageProps<AlertLevel>) {
  // `Object.entries` widens the keys to plain strings. The cast back to `AlertLevel` holds because
  // the keys of `levels` are exactly those levels.
  return Object.entries(levels).map(([value, { icon, label, about }]) => (
    <SheetLine
      key={value}
      icon={icon}
      label={label}
      subtitle={about}
      trailing={<SettingsRadioMark selected={value === level} />}
      testId={`v4-c-alerts-${value}`}
      onTap={() => close(value as AlertLevel)}
    />
  ));
}
