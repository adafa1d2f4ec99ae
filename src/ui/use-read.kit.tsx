import { useState } from "react";
import { useAppState } from "./app-scope.tsx";
import { VelmuraCapsule } from "./elements/choosers/capsule.tsx";
import styles from "./kit/kit.module.css";
import { Text } from "./text/text.tsx";
import { useRead } from "./use-read.ts";

/** How long each answer takes, in milliseconds. */
const answers = { "At once": 0, "A moment": 300, "A while": 1200, Never: 300 } as const;

/** What a view shows meanwhile, when another answer is wanted, and when there is none. */
export function Reads() {
  const { clock } = useAppState();
  const [asked, ask] = useState<keyof typeof answers>("At once");
  const { busy, value } = useRead(async () => {
    await clock.sleep(answers[asked]);
    if (asked === "Never") throw new Error("nobody answers");
    return asked;
  }, [asked, clock]);
  return (
    <div className={styles.row}>
      {(Object.keys(answers) as (keyof typeof answers)[]).map((one) => (
        <VelmuraCapsule key={one} label={one} selected={one === asked} onTap={() => ask(one)} />
      ))}
      <Text role="status">{`${value ?? "Nothing"}${busy ? " …" : ""}`}</Text>
    </div>
  );
}
