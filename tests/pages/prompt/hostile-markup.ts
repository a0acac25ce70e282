/** Everything in it would set `window.harmed`, if it went into the page as markup. */
export const hostileMarkup = `<img src=x onerror="window.harmed=1"><script>window.harmed=1</script>
<a href="javascript:window.harmed=1">link</a><svg onload="window.harmed=1"></svg>
<span class="imageReference" data-reference-id="x" data-value="{{ref 7}}" onclick="window.harmed=1"
style="position:fixed;inset:0"><img src=x onerror="window.harmed=1">tag<iframe
srcdoc="<script>parent.harmed=1</script>"></iframe></span>`.replaceAll('\n', ' ')
