/*
 * Offers one opener for each kind of dialog: a question, a question about something that can't be
 * undone, a choice of three, a long notice, and a wait. Each opener gives back the promise of its
 * dialog, so the answer can be shown once it settles. The tests find the openers by their keys
 * here.
 */
import { Openers } from "../../kit/openers.tsx";
import { usePlace } from "../place-scope.tsx";
import { showBusy, velmuraConfirm, velmuraDialog, velmuraNotice } from "./dialogs.tsx";
import { thinkTwiceMedia } from "./think-twice.ts";

export function Dialogs() {
  // Read while rendering, since it is a hook; the openers use it later, when they are pressed.
  const here = usePlace();
  return (
    <Openers
      of={{
        Confirm: () =>
          velmuraConfirm(here, {
            icon: "language",
            title: "Speak German from now on?",
            body: "It is fetched from Velmura, and checked on this computer.",
            confirmLabel: "Speak German",
          }),
        "Confirm the worst": () =>
          velmuraConfirm(here, {
            icon: "block",
            title: ["Leave ::{0}?", "Online"],
            body: "You will stop receiving messages from this group. The chat stays on this device as history until you delete it.",
            confirmLabel: "Leave",
            danger: true,
          }),
        // The actions run from least to most important and are drawn in reverse, so "Open" comes
        // first and gets the focus. Leaving in another way gives undefined, which differs from
        // "stay".
        Choose: () =>
          velmuraDialog(here, {
            icon: "info",
            title: "Leaving Velmura",
            body: "This link opens in your browser.",
            actions: [
              { label: "Copy", answer: "copy" },
              { label: "Stay", answer: "stay" },
              { label: "Open", answer: "open", kind: "primary" },
            ],
          }),
        "Read on": () =>
          velmuraNotice(here, {
            icon: "info",
            title: "Donaudampfschifffahrtsgesellschaftskapitänsmützenabzeichen",
            body: "Say things to each other, and to nobody else.\n".repeat(40),
          }),
        "Think twice": () => thinkTwiceMedia(here),
        // Can't be dismissed, and closes by itself when the promise settles.
        Wait: () => showBusy(here, new Promise((done) => here.app.clock.after(1500, () => done("waited")))),
      }}
    />
  );
}
