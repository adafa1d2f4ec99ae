/*
 * Puts the user's own presence choices into words and switch states for one account. The general
 * settings are read before the choice for that person, so a choice made for one person shows up
 * only while the matching setting is on. The last-seen switch builds on the online switch, since
 * last seen is shared only with somebody who may see the user online.
 */
import type { AppState } from "#core/hall.ts";

const offForEveryone = "Off for everyone in Settings → Privacy.";

/** In one line, what a person is shown of the user. */
export function presenceSummary({ presence: { sharing }, settings }: AppState, account: string): string {
  if (!settings.sharePresence || sharing.presenceHidden(account)) return "Hidden from this :Handle";
  const showsLastSeen = settings.shareLastSeen && !sharing.lastSeenHidden(account);
  return showsLastSeen ? "Online and last seen shown" : "Online shown · last seen hidden";
}

/** How a switch of the presence sheet stands. The settings for everybody come before the choice for one person. */
export interface PresenceSwitch {
  value: boolean;
  enabled: boolean;
  subtitle: string;
}

export function onlineSwitch({ presence, settings }: AppState, account: string): PresenceSwitch {
  if (!settings.sharePresence) return { value: false, enabled: false, subtitle: offForEveryone };
  return presence.sharing.presenceHidden(account)
    ? { value: false, enabled: true, subtitle: "They never see you online." }
    : { value: true, enabled: true, subtitle: "They see you online while you have Velmura open." };
}

export function lastSeenSwitch(app: AppState, account: string): PresenceSwitch {
  // Looks at `value` and not `enabled`, so sharing that is off for everyone and hiding from this
  // one person both end here, with the same subtitle.
  if (!onlineSwitch(app, account).value)
    return { value: false, enabled: false, subtitle: "Hidden, because they cannot see you online." };
  if (!app.settings.shareLastSeen) return { value: false, enabled: false, subtitle: offForEveryone };
  return app.presence.sharing.lastSeenHidden(account)
    ? { value: false, enabled: true, subtitle: "They never learn when you were last here." }
    : { value: true, enabled: true, subtitle: "They see when you were last here." };
}
