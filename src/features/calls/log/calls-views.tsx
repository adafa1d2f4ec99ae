/*
 * Ties each view of the Calls tab to its title, its button and its components. The screen reads
 * this table for its bar and its body alike, so a new view needs a name in `CallsViewName` and an
 * entry here.
 */
import type { ComponentType } from "react";
import type { IconName } from "#ui/elements/icons/icon.tsx";
import { tr } from "#ui/language/tr.ts";
import { RecordsMenu, RecordsView } from "../recordings/records-view.tsx";
import { NewVidovArButton, VidovArsView } from "../vidovars/vidovars-view.tsx";
import { LogsMenu, LogsView } from "./logs-view.tsx";
import type { CallsViewName, CallsViewProps } from "./use-calls-view.ts";

interface CallsView {
  readonly title: string;
  /** Of the button that shows it. */
  readonly label: string;
  readonly icon: IconName;
  readonly Body: ComponentType<CallsViewProps>;
  /**
   * Gets the same props as `Body`. A view without one, such as `vidovars`, leaves the menu's place
   * in the bar empty.
   */
  readonly Menu?: ComponentType<CallsViewProps>;
  /** Floats above its end. */
  readonly Button?: ComponentType;
}

/** The views of the Calls tab, in the order of their buttons. */
export const callsViews: Readonly<Record<CallsViewName, CallsView>> = {
  logs: { title: tr("calls_title_logs"), label: "Logs", icon: "history", Body: LogsView, Menu: LogsMenu },
  records: {
    title: tr("calls_title_records"),
    label: "Records",
    icon: "radioButtonChecked",
    Body: RecordsView,
    Menu: RecordsMenu,
  },
  vidovars: {
    title: "VidovArs",
    label: "VidovArs",
    icon: "calendarMonth",
    Body: VidovArsView,
    Button: NewVidovArButton,
  },
};
