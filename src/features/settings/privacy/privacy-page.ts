/*
 * Sets out the privacy page as one ordered list that the settings frame draws from top to bottom.
 * Entries are row objects, whole components such as WhatWeKnow, or the word "gap", and rows from
 * other features are spread in where they belong. Functions in a row take the current state, so
 * icons, subtitles and switches follow the settings. The two presence rows depend on each other:
 * last seen can only be used while online sharing is on.
 */
import type { AppState } from "#core/hall.ts";
import { audienceRow } from "#features/flashes/audience/show-audience.ts";
import { discoveryRows } from "#features/people/discovery/screens/show-discovery.ts";
import type { SettingsPage } from "#ui/settings/frame/rows.ts";
import { callPrivacyRows } from "./call-privacy-rows.ts";
import { ViewOnceRevealCard } from "./view-once-reveal-card.tsx";
import { WhatWeKnow } from "./what-we-know.tsx";

export const privacyPage: SettingsPage = {
  title: "Privacy",
  rows: [
    WhatWeKnow,
    {
      icon: ({ settings }) => (settings.sharePresence ? "visibility" : "visibilityOff"),
      title: "Show when I’m online",
      subtitle: ({ settings }) =>
        settings.sharePresence
          ? "People you have accepted see you online while Velmura is open. Per :Handle: chat ⋮ menu → Online & last seen."
          : "Nobody sees you online or your last seen, and you will not see theirs either.",
      isOn: ({ settings }) => settings.sharePresence,
      // Goes through the presence feature, where the rows further down that only name a setting
      // leave the change to the frame.
      turn: ({ app }, on) => app.presence.sharing.setSharePresence(on),
    },
    {
      icon: "schedule",
      title: "Show my last seen",
      subtitle: lastSeenSubtitle,
      enabled: ({ settings }) => settings.sharePresence,
      // Shows off whenever presence is off, even if shareLastSeen is still true. With
      // sharePresence false and shareLastSeen true the switch is off and, by the line above, can't
      // be turned.
      isOn: ({ settings }) => settings.sharePresence && settings.shareLastSeen,
      turn: ({ app }, on) => app.presence.sharing.setShareLastSeen(on),
    },
    {
      setting: "linkPreviews",
      icon: "link",
      title: "Link previews I send",
      subtitle: ({ program }) =>
        `When you paste a link, THIS ${program.platform.device.word} builds a small card (title, picture, real site name) and seals it into the message. The other side never fetches anything, and the relay never sees the link. Off in a duress session.`,
    },
    {
      setting: "saveToGallery",
      icon: "download",
      title: "Download media to Downloads",
      subtitle:
        "Photos, videos and files that arrive are copied into your Downloads folder as they arrive. Off, they stay sealed inside Velmura until you save one yourself. A :Handle’s own page can say otherwise for that chat.",
      note: "Only what your contacts send is copied, in groups too, and nothing from a chat you protect. Files other than common documents, pictures, videos and sounds wait until you save them.",
      testId: "privacy-save-to-gallery",
    },
    ViewOnceRevealCard,
    ...discoveryRows,
    audienceRow,
    "gap",
    ...callPrivacyRows,
  ],
};

function lastSeenSubtitle({ settings }: AppState): string {
  // Has to come first: with presence off, the stored shareLastSeen says nothing about what others
  // see, and its text would contradict the switch.
  if (!settings.sharePresence) return "Off, because nobody sees you online.";
  return settings.shareLastSeen
    ? "People who see you online also see when you were last here."
    : "No :Handle learns when you were last here, and you will not see theirs either.";
}
