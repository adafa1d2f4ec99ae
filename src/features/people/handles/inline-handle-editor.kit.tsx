/*
 * Shows two editors whose save keeps the accepted text in local state: one starts without a
 * handle, the other with "ann".
 */
import { useState } from "react";
import { InlineHandleEditor } from "./inline-handle-editor.tsx";

export function HandleEditors() {
  return (
    <>
      <Editor placeholder="Set your :Handle" />
      <Editor placeholder="Set a display name others see" first="ann" center={false} fontSize={14} />
    </>
  );
}

interface EditorProps {
  placeholder: string;
  first?: string;
  center?: boolean;
  fontSize?: number;
}

function Editor({ first, ...rest }: EditorProps) {
  const [handle, setHandle] = useState(first);
  const save = async (entered: string) => {
    // Gives a refusal to look at: "an" has two characters and is turned down, "ann" is kept.
    if (entered.length < 3) return "A :Handle has at least 3 characters.";
    setHandle(entered);
    return undefined;
  };
  return <InlineHandleEditor handle={handle} save={save} {...rest} />;
}
