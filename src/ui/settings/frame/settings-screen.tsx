/*
 * Turns a table of rows into a page of panels, and opens further pages from the same kind of
 * table. Each row is reduced to one of three forms: a card that draws itself, a row to tap, or a
 * switch. Doors become actions and plain settings become switches first, so that only `TappedRow`
 * and `Switch` need to know how rows look and behave. Live values are read through `useApp`, row
 * by row.
 */
import { type ReactNode, useRef } from "react";
import { VelmuraAppBar } from "../../app-bar.tsx";
import { useApp } from "../../app-scope.tsx";
import { attempt } from "../../attempt.ts";
import type { Words } from "../../language/lang.ts";
import { usePlace } from "../../over/place-scope.tsx";
import { openSettingsPage } from "../../over/sheets/sheets.tsx";
import { PageScaffold } from "../../page-scaffold.tsx";
import { Text } from "../../text/text.tsx";
import { useAction } from "../../use-action.ts";
import { IconOrb, SettingsIconTone } from "../icon-orb.tsx";
import { PanelRow } from "../panel-row.tsx";
import { ListPanel } from "../panels.tsx";
import { VelmuraSwitchTile } from "../switch-tile.tsx";
import type { ActionRow, DoorRow, Live, SettingRow, SettingsPage, SettingsRow, SwitchRow } from "./rows.ts";
import styles from "./settings-screen.module.css";

interface SettingsScreenProps {
  page: SettingsPage;
  /** Buttons at the end of the bar. */
  actions?: ReactNode;
  above?: ReactNode;
  below?: ReactNode;
}

/** Draws any page of the settings from its table. */
export function SettingsScreen({ page, actions, above, below }: SettingsScreenProps) {
  return (
    <SettingsFrame title={page.title} actions={actions}>
      {above}
      {panelsOf(page.rows).map((rows, panel) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the table never changes
        <ListPanel key={panel}>
          <SettingsRows rows={rows} />
        </ListPanel>
      ))}
      {below}
    </SettingsFrame>
  );
}

interface SettingsFrameProps extends Pick<SettingsScreenProps, "actions"> {
  title: Words;
  children: ReactNode;
}

/** The bar and the column of a page of the settings, also for one that is no table. */
export function SettingsFrame({ title, actions, children }: SettingsFrameProps) {
  return (
    <PageScaffold column="lists" appBar={<VelmuraAppBar title={title} actions={actions} />}>
      <div className={styles.column}>
        <SettingsIconTone>{children}</SettingsIconTone>
      </div>
    </PageScaffold>
  );
}

/**
 * Splits at each "gap": [a, b, "gap", c] gives [[a, b], [c]]. There is always a first panel, so a
 * table without rows gives one empty panel, and so does a gap at either end. `shown` isn't asked
 * here, so a panel whose rows are all hidden is still drawn.
 */
function panelsOf(rows: SettingsPage["rows"]): SettingsRow[][] {
  const panels: SettingsRow[][] = [[]];
  for (const row of rows) {
    if (row === "gap") panels.push([]);
    else panels.at(-1)?.push(row);
  }
  return panels;
}

function SettingsRows({ rows }: { rows: readonly SettingsRow[] }) {
  // biome-ignore lint/suspicious/noArrayIndexKey: the table never changes
  return rows.map((row, index) => <Row key={index} row={row} />);
}

function Row({ row }: { row: SettingsRow }) {
  // Asked before the early return, since hooks must run in the same order each time. A card has no
  // `shown` and decides for itself what to draw.
  const shown = useApp((app) => typeof row === "function" || (row.shown?.(app) ?? true));
  if (!shown) return null;
  if (typeof row === "function") {
    // JSX takes only a capitalised name for a component; `<row />` would be an element of that
    // name.
    const Card = row;
    return <Card />;
  }
  // The kinds have no tag and are told apart by a property that only one of them has: `page`,
  // `run` or `setting`. What remains is a `SwitchRow`.
  if ("page" in row) return <TappedRow {...asAction(row)} />;
  if ("run" in row) return <TappedRow {...row} />;
  return <Switch {...("setting" in row ? asSwitch(row) : row)} />;
}

function asAction({ page, ...look }: DoorRow): ActionRow {
  // The row and the bar of the page it opens share one title, so they can't differ.
  return { ...look, title: page.title, run: (here) => openSettingsPage(here, SettingsScreen, { page }) };
}

function asSwitch({ setting, ...look }: SettingRow): SwitchRow {
  return {
    ...look,
    isOn: ({ settings }) => settings[setting],
    turn: ({ app }, on) => app.settings.set(setting, on),
  };
}

function TappedRow({ icon, Leading, danger = false, run, testId, ...row }: ActionRow) {
  const here = usePlace();
  const action = useAction(() => run(here));
  // Undefined leaves the arrow to `PanelRow`, which falls back only on null or undefined. An empty
  // string therefore shows neither text nor arrow.
  const trailing = useLive(row.trailing);
  return (
    <PanelRow
      icon={icon}
      danger={danger}
      testId={testId}
      title={useLive(row.title)}
      subtitle={useLive(row.subtitle)}
      dot={useLive(row.dot ?? false)}
      leading={Leading && <Leading />}
      trailing={trailing && <Text className={styles.trailing}>{trailing}</Text>}
      once
      onTap={action.run}
    />
  );
}

function Switch({ danger = false, isOn, turn, testId, ...row }: SwitchRow) {
  const here = usePlace();
  const icon = useLive(row.icon);
  const enabled = useLive(row.enabled ?? true);
  // The value now being asked for, or undefined when nothing is under way. It is a ref so that a
  // second tap sees it at once, before anything is drawn again.
  const asked = useRef<boolean>(undefined);
  /** Turns the switch once, however often it is tapped: it may ask the user or the relay before it shows anything. */
  async function change(on: boolean): Promise<void> {
    if (asked.current === on) return;
    asked.current = on;
    await attempt(here, () => turn(here, on));
    // Without this, a switch that stayed as it was, say because the user said no, could not be
    // asked for the same value again.
    asked.current = undefined;
  }
  return (
    <VelmuraSwitchTile
      secondary={<IconOrb name={icon} size={42} danger={danger} />}
      contentPadding={0}
      title={useLive(row.title)}
      subtitle={useLive(row.subtitle)}
      note={useLive(row.note)}
      value={useApp(isOn)}
      onChanged={enabled ? change : undefined}
      testId={testId}
    />
  );
}

function useLive<Value extends Words | boolean | undefined>(live: Live<Value>): Value {
  return useApp((app) => (typeof live === "function" ? live(app) : live));
}
