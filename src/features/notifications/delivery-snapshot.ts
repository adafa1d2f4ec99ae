import type { BackgroundFacts, DisturbanceFacts, Fields } from "#platform/platform.ts";

/** What may keep a message from reaching the user. What isn't known yet is missing. */
export interface DeliverySnapshot {
  readonly notificationsEnabled?: boolean | undefined;
  /** The browser won't ask the user again. */
  readonly notificationsRefused?: boolean | undefined;
  readonly wake?: BackgroundFacts | undefined;
  readonly doNotDisturb?: DisturbanceFacts | undefined;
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

export type RingBlocker = "overlay" | "dnd";

/** What keeps a call from being seen or heard. A page can't appear over other windows, so it needs notifications. */
export function ringBlocker({
  doNotDisturb,
  notificationsEnabled,
}: DeliverySnapshot): RingBlocker | undefined {
  if (notificationsEnabled === false) return "overlay";
  return doNotDisturb?.on ? "dnd" : undefined;
}

/** What the user is told of a `ringBlocker`, with the button that leads to what mends it. */
export const ringAsk: Record<RingBlocker, { title: string; body: string; button: string }> = {
  overlay: {
    title: "Turn on notifications for calls",
    body: "Notifications are off for Velmura, so an incoming call cannot show on your screen; at most it rings with nothing to answer from.",
    button: "Turn on",
  },
  dnd: {
    title: "Do Not Disturb is on",
    body: "Do Not Disturb is stopping Velmura calls from ringing or showing. To let them through, turn Do Not Disturb off.",
    button: "Open settings",
  },
};

export function toLog(snapshot: DeliverySnapshot): Fields {
  const notif = snapshot.notificationsEnabled ?? null;
  const { login } = snapshot.wake ?? {};
  const dndb = snapshot.doNotDisturb?.on;
  return { notif, bg: backgroundOk(snapshot) ?? null, dndb, ring_blocker: ringBlocker(snapshot), login };
}

/** For the report of the log. No computer has a maker's rules that stop a program to save its battery. */
export function wakeSummary(wake: BackgroundFacts): string {
  const parts = ["wake: ?", "battery-opt exempt", `bg ${mayRun(wake) ? "ok" : "RESTRICTED"}`];
  return [...parts, ...(atRisk(wake) ? ["⚠ AT RISK"] : [])].join(" · ");
}
