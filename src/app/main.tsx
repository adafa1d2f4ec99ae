import { createRoot } from "react-dom/client";
import "#ui/base.css";
import { pqKat } from "#crypto/primitives/pq-self-test.ts";
import { loadSodium } from "#crypto/primitives/sodium.ts";
import { testPostQuantum } from "#platform/page/codecs/pq-test.ts";
import { Entrance } from "./start-up/entrance.tsx";

// Loads while the page connects to the host. `Program.open` waits for it, and reports a failure.
loadSodium().catch(() => {});

pqKat.elsewhere = testPostQuantum;

// To correct what is typed, Edge may send it to Microsoft, unless the page wants no corrections.
if (navigator.userAgent.includes(" Edg/")) document.documentElement.spellcheck = false;

const root = document.getElementById("root");
if (root) createRoot(root).render(<Entrance />);

// A new ticket in the address of an open tab changes only what stands behind the "#".
window.addEventListener("hashchange", () => location.reload());
