/*
 * Exhibits the account sign-in behind one button: a press writes the words and a PIN record to the
 * store of one slot, has verify ask for a proof and shows the outcome as text.
 */
import { useState } from "react";
import { VelmuraButton } from "#ui/elements/buttons/buttons.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import { appPin } from "../pin/app-pin.ts";
import { accountSignIn } from "./account-sign-in.tsx";

const entry = { slot: "kit", handle: "ada", at: 0 };
const words = `${"abandon ".repeat(11)}about`;

export function AccountSignIn() {
  const here = usePlace();
  const [state, setState] = useState("signed out");
  async function signIn(): Promise<void> {
    const { platform } = here.app.program;
    const store = here.app.program.secureStoreOf(entry.slot);
    await store.mnemonic.save(words);
    await store.appPin.save(await appPin.makeRecord("314159", 1000, platform.jobs));
    const proof = await accountSignIn.verify(here, entry, { onRemove: () => setState("removed") });
    // Turning away and removing both give no proof, so the text stays or is what onRemove made it.
    if (proof) setState("signed in");
  }
  return (
    <>
      <VelmuraButton label="Sign in" onPressed={signIn} />
      <Text as="p">{state}</Text>
    </>
  );
}
