/*
 * Shows camera controls and sound rows with working state but no camera or sound behind them. Taps
 * change local state alone: the flash button steps to the `next` of its choice, and a row can be
 * chosen while another one plays.
 */
import { useState } from "react";
import { useAppState } from "#ui/app-scope.tsx";
import { IconButton } from "#ui/elements/buttons/icon-button.tsx";
import { ScanCloseButton } from "#ui/elements/buttons/scan-close-button.tsx";
import kit from "#ui/kit/kit.module.css";
import { type CameraFlashChoice, flashChoices } from "./camera/camera-choices.ts";
import { RecPill } from "./camera/rec-pill.tsx";
import { SoundRow } from "./sounds/sound-row.tsx";

export function OnACamera() {
  const { clock } = useAppState();
  // Read once, so both pills count from the same moment, however often the flash button renders
  // them again.
  const [startedAt] = useState(() => clock.steady());
  const [flash, setFlash] = useState<CameraFlashChoice>("auto");
  const { icon, next } = flashChoices[flash];
  return (
    <div className={kit.row} style={{ padding: 16, borderRadius: 14, background: "#39424e", color: "white" }}>
      <ScanCloseButton />
      <IconButton icon={icon} label={flash} onClick={() => setFlash(next)} />
      <RecPill startedAt={startedAt} />
      <RecPill startedAt={startedAt} longest={60_000} />
    </div>
  );
}

export function Sounds() {
  const [chosen, choose] = useState("Chime");
  const [playing, play] = useState<string>();
  const row = (label: string) => ({
    group: "sounds",
    label,
    selected: label === chosen,
    playing: label === playing,
    onTap: () => choose(label),
  });
  // Tapping the row that plays stops it, and tapping another moves `playing` there, so no two rows
  // play at once.
  const listen = (label: string) => () => play(label === playing ? undefined : label);
  return (
    <div style={{ maxWidth: 480 }}>
      <SoundRow {...row("Chime")} subtitle="Short and bright" onPlay={listen("Chime")} />
      <SoundRow {...row("Bell")} onPlay={listen("Bell")} />
      <SoundRow {...row("Silent")} />
    </div>
  );
}
