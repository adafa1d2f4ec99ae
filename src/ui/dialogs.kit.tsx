/*
 * Asks each kind of dialog from a button of its own and shows what came back. A press runs the
 * question, waits for its promise and writes the result into the last line, so one can see what
 * confirming, choosing or leaving a dialog gives its caller.
 */
import { useState } from "react";
import { VelmuraButton } from "./buttons.tsx";
import { showBusy, velmuraConfirm, velmuraDialog, velmuraNotice } from "./dialogs.tsx";
import { usePlace } from "./place-scope.tsx";
import { Text } from "./text.tsx";

export function Dialogs() {
  const here = usePlace();
  const [answer, setAnswer] = useState("none");
  // Takes the question unasked, so that a dialog opens on the press and not while drawing. String
  // lets any result be shown: true becomes "true", and no result at all reads "undefined". If the
  // question fails, the former answer stays.
  const ask = (question: () => Promise<unknown>) => async () => setAnswer(String(await question()));
  // Each key is both the label of a button and its React key, and the buttons follow this order.
  const questions = {
    "Ask something": () =>
      velmuraConfirm(here, {
        icon: "language",
        title: "Speak German from now on?",
        body: "It is fetched from Velmura, and checked on this computer.",
        confirmLabel: "Speak German",
      }),
    "Ask about what can't be undone": () =>
      velmuraConfirm(here, {
        icon: "block",
        title: ["Leave ::{0}?", "Online"],
        body: "You will stop receiving messages from this group. The chat stays on this device as history until you delete it.",
        confirmLabel: "Leave",
        danger: true,
      }),
    "Offer three ways": () =>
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
    "Say something long": () =>
      velmuraNotice(here, {
        icon: "info",
        title: "Donaudampfschifffahrtsgesellschaftskapitänsmützenabzeichen",
        body: "Say things to each other, and to nobody else.\n".repeat(40),
      }),
    "Let me wait": () =>
      showBusy(here, new Promise((resolve) => here.app.clock.after(1500, () => resolve("waited")))),
  };
  return (
    <>
      {Object.entries(questions).map(([label, question]) => (
        <p key={label}>
          <VelmuraButton label={label} kind="secondary" onPressed={ask(question)} />
        </p>
      ))}
      <Text as="p" slots={[answer]}>
        {"The last answer: {0}"}
      </Text>
    </>
  );
}
