/*
 * Gives the kit an opener for a sample page built on ToolPage. That page holds one text in memory,
 * compares it with the last saved one to decide whether Save can be pressed, and imitates a save
 * that takes a while.
 */
import { useState } from "react";
import { useAppState } from "#ui/app-scope.tsx";
import { Openers } from "#ui/kit/openers.tsx";
import { TextField } from "#ui/text/text-field.tsx";
import { useAction } from "#ui/use-action.ts";
import { ToolPage } from "./tool-page.tsx";

export function ToolsOfACommunity() {
  const { pages } = useAppState();
  return <Openers of={{ "A page of tools": () => pages.open(Description, {}).answer }} />;
}

function Description() {
  const { clock } = useAppState();
  const [text, setText] = useState("");
  const [saved, setSaved] = useState("");
  const save = useAction(async () => {
    await clock.sleep(800);
    // What is typed during the wait isn't in this text, so the page is dirty again afterwards.
    setSaved(text);
  });
  return (
    <ToolPage title="Description" dirty={text !== saved} saving={save.busy} onSave={save.run}>
      <div style={{ padding: 16 }}>
        <TextField name="Description" value={text} onChange={setText} minLines={3} autofocus />
      </div>
    </ToolPage>
  );
}
