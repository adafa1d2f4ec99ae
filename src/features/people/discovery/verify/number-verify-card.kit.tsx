/*
 * Shows the verification card, a fact and a code box with sample values; a tap flips both of the
 * card's flags together.
 */
import { useState } from "react";
import { CodeBox, Fact, NumberVerifyCard } from "./number-verify-card.tsx";

/** A tap shows its other wording. */
export function NumberVerify() {
  const [again, setAgain] = useState(false);
  return (
    <>
      <NumberVerifyCard paused={again} sealCeremony={again} onTap={() => setAgain(!again)} />
      <Fact icon="lock" text="Your number is sealed." />
      <CodeBox body="VLM 7K2M9Q" number="+91 55500 00000" />
    </>
  );
}
