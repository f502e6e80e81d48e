import { test } from "vitest";
import { sampleApp } from "./testing/sample-app";
test("smoke", async () => {
  const app = sampleApp({"pages/index.html": `<button onclick="app.request('e',{a:1}).then(v=>o.textContent=JSON.stringify(v))">Go</button><input aria-label=F><p id=o></p><script>console.error("early")</script>`});
  let t=performance.now(); const lap=(n:string,v?:unknown)=>{console.log(n,Math.round(performance.now()-t),v);t=performance.now()};
  await app.shell.takeLock(); await app.shell.ready(); lap("ready",app.shell.facts.engine);
  app.shell.bridge.handle("e",(m,s)=>[m,s.frame]);
  const {page,window}=await app.open("index.html#x"); lap("open");
  await page.click({text:"Go"}); lap("click", await page.text("#o"));
  await page.fill({label:"F"},"hi"); await page.type(" Th+ere世"); lap("type", await page.text("input"));
  lap("size",[await page.evaluate("[innerWidth,innerHeight,outerWidth,outerHeight,screenX]"),window.normalBounds()]);
  await page.resize(700,500); lap("resize");
  await page.screenshot("/tmp/shell/a.png"); lap("shot", await page.errors());
  await app.shell.clipboard.writeText("x"); lap("clip",await app.driver.clipboardText());
  await page.see({text:"No"},100).catch(e=>lap("e",e.message));
  await page.reload(); await page.click({text:"Go"}); lap("reload", await page.text("#o"));
  await app.stop(); lap("stop");
});
