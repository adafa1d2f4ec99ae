import type { BackgroundFacts, Fields } from "#platform/platform.ts";

/** What may keep a message from reaching the user. What isn't known yet is missing. */
export interface DeliverySnapshot {
  readonly notificationsEnabled?: boolean | undefined;
  /** The browser won't ask the user again. */
  readonly notificationsRefused?: boolean | undefined;
  readonly wake?: BackgroundFacts | undefined;
}

/** Whether Velmura runs from the login on, as far as the user and the system let it. */
export function mayRun({ allowed, login = "enabled" }: BackgroundFacts): boolean {
  return allowed && login === "enabled";
}

/** Without its window, Velmura ends, isn't started, or has no way to show anything. */
export function atRisk(facts: BackgroundFacts): boolean {
  return !mayRun(facts) || !facts.canNotify;
}

export function backgroundOk({ wake }: DeliverySnapshot): boolean | undefined {
  return wake && !atRisk(wake);
}

/** What keeps a call from being seen. A page can't appear over other windows, so it needs notifications. */
export function ringBlocker({ notificationsEnabled }: DeliverySnapshot): "overlay" | undefined {
  return notificationsEnabled === false ? "overlay" : undefined;
}

/** What the user is asked while there is a `ringBlocker`. */
export const ringAsk = {
  title: "Turn on notifications for calls",
  body: "Notifications are off for Velmura, so an incoming call cannot show on your screen; at most it rings with nothing to answer from.",
  button: "Turn on",
};

export function toLog(snapshot: DeliverySnapshot): Fields {
  const notif = snapshot.notificationsEnabled ?? null;
  const { login } = snapshot.wake ?? {};
  return { notif, bg: backgroundOk(snapshot) ?? null, ring_blocker: ringBlocker(snapshot), login };
}

/** For the report of the log. No computer has a maker's rules that stop a program to save its battery. */
export function wakeSummary(wake: BackgroundFacts): string {
  const parts = ["wake: ?", "battery-opt exempt", `bg ${mayRun(wake) ? "ok" : "RESTRICTED"}`];
  return [...parts, ...(atRisk(wake) ? ["⚠ AT RISK"] : [])].join(" · ");
}
