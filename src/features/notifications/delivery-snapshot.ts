import type { BackgroundFacts, Fields } from "#platform/platform.ts";

/** What may keep a message from reaching the user. What isn't known yet is missing. */
export interface DeliverySnapshot {
  readonly notificationsEnabled?: boolean | undefined;
  /** The browser won't ask the user again. */
  readonly notificationsRefused?: boolean | undefined;
  readonly wake?: BackgroundFacts | undefined;
}

/** Without its window, Velmura ends or has no way to show anything. */
export function atRisk({ allowed, canNotify }: BackgroundFacts): boolean {
  return !allowed || !canNotify;
}

export function backgroundOk({ wake }: DeliverySnapshot): boolean | undefined {
  return wake && !atRisk(wake);
}

export function toLog(snapshot: DeliverySnapshot): Fields {
  const notif = snapshot.notificationsEnabled ?? null;
  // A page can't appear over other windows, so without notifications a call has no way to be seen.
  return { notif, bg: backgroundOk(snapshot) ?? null, ...(notif === false && { ring_blocker: "overlay" }) };
}

/** For the report of the log. No computer has a maker's rules that stop a program to save its battery. */
export function wakeSummary(wake: BackgroundFacts): string {
  const parts = ["wake: ?", "battery-opt exempt", `bg ${wake.allowed ? "ok" : "RESTRICTED"}`];
  return [...parts, ...(atRisk(wake) ? ["⚠ AT RISK"] : [])].join(" · ");
}
