import { pageCalls } from "../../pages/plain-page.ts";
import html from "./page/business.html?raw";
import script from "./page/business.js?raw";

/** The page of Zidure Ads. What it asks is answered by the portal. */
export const adsPage = pageCalls("/business.html", "/business.js", { html, script });
