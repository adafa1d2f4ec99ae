/*
 * Draws a small sample for each group of surfaces, so that a choice in an editor can be seen at
 * once. The samples are built from the app's own notice, row and search components where there are
 * such, and from local markup for the menu and the pop-up. They hold no colours of their own and
 * sit in an inert frame.
 */
import type { ReactNode } from "react";
import { Icon, type IconName } from "#ui/elements/icons/icon.tsx";
import { NoticePanel } from "#ui/over/notices/snack-place.tsx";
import { PanelRow } from "#ui/settings/panel-row.tsx";
import { VelmuraSearchField } from "#ui/text/search-field.tsx";
import { Text } from "#ui/text/text.tsx";
import { PreviewFrame } from "../editor-parts.tsx";
import type { SurfaceGroupName } from "./surface-groups.ts";
import styles from "./surface-preview.module.css";

/**
 * Fills the handlers that the real components ask for; within the inert frame no tap gets to them.
 */
const nothing = () => {};

/**
 * Created once, when the module loads, and reused for each preview. The Record type makes a group
 * without a sample a type error.
 */
const samples: Record<SurfaceGroupName, ReactNode> = {
  menus: (
    <div className={styles.menu}>
      <MenuItem icon="search" label="Search chat" />
      <MenuItem icon="storage" label="Data" />
      <MenuItem icon="musicNote" label="Ringtone" />
    </div>
  ),
  popups: (
    <div className={styles.popup}>
      <Text className={styles.title}>Clear this chat?</Text>
      <span className={styles.close}>
        <Icon name="close" size={18} />
      </span>
      <Text className={styles.text}>
        Every message here goes from this device. The other person keeps theirs.
      </Text>
    </div>
  ),
  settings: (
    <div>
      <PanelRow
        icon="notifications"
        title="Notifications"
        subtitle="Message, group and call alerts"
        onTap={nothing}
      />
      <PanelRow icon="lock" title="Privacy" subtitle="Last seen, read receipts, blocked" onTap={nothing} />
    </div>
  ),
  notices: (
    <div className={styles.notices}>
      <NoticePanel kind="success" message="Saved to your Reruv" />
      <NoticePanel kind="info" message="Not connected yet — try again in a moment" />
      <NoticePanel kind="error" message="The relay refused the beacon — try again" />
    </div>
  ),
  search: <VelmuraSearchField hint="Search :Handles" value="" onChange={nothing} />,
};

/** A sample of a group of surfaces, in the colours in force. */
export function SurfacePreview({ group }: { group: SurfaceGroupName }) {
  return <PreviewFrame testId={`surface-preview-${group}`}>{samples[group]}</PreviewFrame>;
}

/**
 * Must stay a function declaration: `samples` above uses it while the module is still loading,
 * when a const down here would not be set yet.
 */
function MenuItem({ icon, label }: { icon: IconName; label: string }) {
  return (
    <div className={styles.item}>
      <Icon name={icon} size={18} />
      <Text maxLines={1}>{label}</Text>
    </div>
  );
}
