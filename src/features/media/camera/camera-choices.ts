export type CameraFlashChoice = "auto" | "on" | "off";

/** What the flash button shows for each, and where a tap leads. The camera begins with `auto`. */
export const flashChoices = {
  auto: { icon: "flashAuto", label: "Flash auto", next: "on" },
  on: { icon: "flashOn", label: "Flash on", next: "off" },
  off: { icon: "flashOff", label: "Flash off", next: "auto" },
} as const satisfies Record<CameraFlashChoice, { icon: string; label: string; next: CameraFlashChoice }>;

/** Which of the camera's two shutters one is. */
export type CaptureKind = "photo" | "video";
