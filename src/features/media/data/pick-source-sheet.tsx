/*
 * Asks whether files should come from the device or from the chats, and closes with the answer.
 */
import type { PageProps } from "#core/pages.ts";
import { useAppState } from "#ui/app-scope.tsx";
import { SheetLine } from "#ui/over/sheets/sheet-line.tsx";
import { type DataTab, dataTabs, sections } from "./sections.ts";

export type PickSource = "device" | "data";

export interface PickSourceProps {
  /** What the user's own files are called here, such as "Photos". */
  noun: string;
  /**
   * Their order doesn't matter, since the sheet names them in the order of `dataTabs`.
   */
  tabs: readonly DataTab[];
  deviceTitle?: string;
  dataTitle?: string;
}

export function PickSourceSheet({
  close,
  dataTitle = "Velmura · Data",
  deviceTitle = "Gallery and folders",
  noun,
  tabs,
}: PickSourceProps & PageProps<PickSource>) {
  const { device } = useAppState().program.platform;
  const names = dataTabs.filter((tab) => tabs.includes(tab)).map((tab) => sections[tab].label);
  // Three names give "Media, Voice and Docs". With one name the first part is empty and is
  // filtered out, so no stray "and" appears.
  const listed = [names.slice(0, -1).join(", "), names.at(-1)].filter(Boolean).join(" and ");
  return (
    <div style={{ paddingBottom: 8 }}>
      <SheetLine
        icon="photoLibrary"
        label={deviceTitle}
        subtitle={`${noun} on this ${device.word}`}
        testId="pick-from-device"
        onTap={() => close("device")}
      />
      <SheetLine
        icon="storage"
        label={dataTitle}
        subtitle={`${listed} already in your chats here`}
        testId="pick-from-data"
        onTap={() => close("data")}
      />
    </div>
  );
}
