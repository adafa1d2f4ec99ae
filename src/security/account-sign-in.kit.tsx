/*
 * Shows the sign-in sheet for one fixed account, with a line of text that tells how it ended.
 */
import { useState } from "react";
import { VelmuraButton } from "../ui/elements/buttons.tsx";
import { usePlace } from "../ui/over/place-scope.tsx";
import { Text } from "../ui/text/text.tsx";
import { accountSignIn } from "./account-sign-in.tsx";

const entry = { slot: "kit", handle: "ada", at: 0 };
const words = `${"abandon ".repeat(11)}about`;

export function AccountSignIn() {
  const here = usePlace();
  const [state, setState] = useState("signed out");
  async function signIn(): Promise<void> {
    // The phrase must be in the slot's store before `verify` runs for that slot.
    await here.app.program.secureStoreOf(entry.slot).mnemonic.save(words);
    const proved = await accountSignIn.verify(here, entry, { onRemove: () => setState("removed") });
    // When nothing was proved, the text stays as it was.
    if (proved) setState("signed in");
  }
  return (
    <>
      <VelmuraButton label="Sign in" onPressed={signIn} />
      <Text as="p">{state}</Text>
    </>
  );
}
