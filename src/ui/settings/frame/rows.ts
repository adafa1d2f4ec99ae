import type { ComponentType } from "react";
import type { AppState } from "#core/hall.ts";
import type { SettingName, SettingValues } from "#core/settings/user-settings.ts";
import type { IconName } from "../../elements/icons/icon.tsx";
import type { Words } from "../../language/lang.ts";
import type { Place } from "../../over/place.ts";

/** A page of the settings: its rows from the top, which stand in one panel up to each "gap". */
export interface SettingsPage {
  title: string;
  rows: readonly (SettingsRow | "gap")[];
}

/** A view without props, a card, is a row too. */
export type SettingsRow = DoorRow | ActionRow | SettingRow | SwitchRow | ComponentType;

/** A value, or how to read it from the application. The row is drawn again when it changes. */
export type Live<Value> = Value | ((app: AppState) => Value);

interface RowLook {
  icon: IconName;
  subtitle: Live<Words>;
  /** Its icon is red. */
  danger?: boolean;
  shown?: (app: AppState) => boolean;
  testId?: string;
}

interface TappedLook extends RowLook {
  /** Something waits for the user there. */
  dot?: (app: AppState) => boolean;
  /** A short text in place of the arrow. */
  trailing?: Live<string | undefined>;
  /** In place of the icon. */
  Leading?: ComponentType;
}

/** Opens another page, whose title it has. */
export interface DoorRow extends TappedLook {
  page: SettingsPage;
}

/** Starts something. A failure is told by itself, and a second tap does nothing until it is done. */
export interface ActionRow extends TappedLook {
  title: Live<Words>;
  run: (here: Place) => unknown;
}

type OnOffSetting = {
  [Name in SettingName]: SettingValues[Name] extends boolean ? Name : never;
}[SettingName];

interface SwitchLook extends Omit<RowLook, "icon"> {
  icon: Live<IconName>;
  /** While it is false, the switch can only be read. */
  enabled?: Live<boolean>;
  title: Live<Words>;
  /** A further line below the subtitle. */
  note?: Live<Words | undefined>;
}

/** A switch for one of the user's settings. */
export interface SettingRow extends SwitchLook {
  setting: OnOffSetting;
}

/** A switch that does more than to keep its value. */
export interface SwitchRow extends SwitchLook {
  isOn: (app: AppState) => boolean;
  turn: (here: Place, on: boolean) => unknown;
}
