import type { SettingsPage } from "../frame/rows.ts";
import { ViewOnceRevealCard } from "./view-once-reveal-card.tsx";
import { WhatWeKnow } from "./what-we-know.tsx";

export const privacyPage: SettingsPage = {
  title: "Privacy",
  rows: [
    WhatWeKnow,
    {
      setting: "linkPreviews",
      icon: "link",
      title: "Link previews I send",
      subtitle: ({ program }) =>
        `When you paste a link, THIS ${program.platform.device.word} builds a small card (title, picture, real site name) and seals it into the message. The other side never fetches anything, and the relay never sees the link. Off in a duress session.`,
    },
    ViewOnceRevealCard,
  ],
};
