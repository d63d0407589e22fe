// Pages exactly as the usual editors write them. People also paste from one into the other.

/** Named entities, line ends between blocks, check lists by class. */
const TINYMCE = `<h2 style="text-align: left;">Moving the caf&eacute; till &ndash; step by step</h2>
<p>The old till stops on <strong>31 May</strong>. <span style="color: #e03e2d;">Nobody orders paper rolls any more</span>, ask <span class="mention" contenteditable="false" data-mention-id="8">@Bo Ray</span> first.</p>
<p>&nbsp;</p>
<ul>
<li>Count the drawer&nbsp;twice
<ul>
<li>Coins &lt; 50 cents go to the bank</li>
<li>Notes stay in the <a title="Safe" href="../wiki/31">big safe</a></li>
</ul>
</li>
<li>Print the <em>last</em> receipt &amp; keep it</li>
<li>Unplug the scanner</li>
</ul>
<ul class="tox-checklist">
<li class="tox-checklist--checked">Order the new printer</li>
<li>Teach the <a href="https://shifts.example.com/?week=22&amp;team=late" target="_blank" rel="noopener">late shift</a></li>
<li>Write the price list again</li>
</ul>
<table style="border-collapse: collapse; width: 100%;" border="1"><colgroup><col style="width: 40%;"><col style="width: 30%;"><col style="width: 30%;"></colgroup>
<tbody>
<tr>
<td><strong>Device</strong></td>
<td style="text-align: right;"><strong>Price</strong></td>
<td>&nbsp;</td>
</tr>
<tr>
<td>Receipt printer</td>
<td style="text-align: right;">189&nbsp;&euro;</td>
<td>paid</td>
</tr>
<tr>
<td>Card reader<br>with a stand</td>
<td style="text-align: right;">79&nbsp;&euro;</td>
<td>&nbsp;</td>
</tr>
</tbody>
</table>
<p><img src="/files/till-front.png" alt="The till, seen from the &quot;front&quot;" width="600" height="338"></p>
<pre class="language-javascript"><code>const total = items
  .map(item =&gt; item.price * item.count)
  .reduce((a, b) =&gt; a + b, 0);</code></pre>
<blockquote>
<p>If it beeps three times, the drawer is open.</p>
</blockquote>
<details class="mce-accordion" open="open"><summary>Who has a key?</summary>
<p>Ann Lee and the manager of the day.</p>
</details>
<p>Questions: <a href="mailto:till@example.com">till@example.com</a></p>`;

/** All in one line, with figures around tables and pictures. */
const CKEDITOR = `<h2>Search in the shop</h2><p>Customers type <code>blue lamp</code> and find <mark class="marker-yellow">nothing</mark>. <span class="mention" data-mention="@cy" data-user-id="9">@Cy Dorn</span> has looked at 200 searches.</p><figure class="image image_resized" style="width:50%;"><img style="aspect-ratio:1200/800;" src="/files/search.png" alt="Search" width="1200" height="800"><figcaption>The page with no result</figcaption></figure><h3>What we found</h3><ol><li>Plural words fail<ul><li>lamps, chairs</li><li>but not <i>glasses</i></li></ul></li><li>Umlauts are cut off, see <a href="/tasks/412">the old report</a></li><li>Colours come last</li></ol><ul class="todo-list"><li><label class="todo-list__label"><input type="checkbox" disabled="disabled" checked="checked"><span class="todo-list__label__description">Export the searches of May</span></label></li><li><label class="todo-list__label"><input type="checkbox" disabled="disabled"><span class="todo-list__label__description">Ask <a href="https://search.example.com/plans">the vendor</a> for a price</span></label></li><li><label class="todo-list__label"><input type="checkbox" disabled="disabled"><span class="todo-list__label__description">Try the new index</span></label></li></ul><figure class="table" style="width:80%;"><table class="ck-table-resized"><colgroup><col style="width:50%;"><col style="width:25%;"><col style="width:25%;"></colgroup><thead><tr><th>Search</th><th>Before</th><th>After</th></tr></thead><tbody><tr><th>blue lamp</th><td>0</td><td><span style="color:hsl(120,75%,30%);">14</span></td></tr><tr><th>desk</th><td><p>31</p><p>too many</p></td><td>&nbsp;</td></tr><tr><th>sofa bed</th><td>2</td><td>9</td></tr></tbody></table></figure><pre><code class="language-python">def words(text):
    for word in text.split():
        yield word.lower()

print(list(words("Blue Lamp")))</code></pre><figure class="media"><oembed url="https://video.example.com/watch?v=42"></oembed></figure><blockquote><p>I gave up and went to the <strong>other shop</strong>.</p><p>A customer in May</p></blockquote><p>&nbsp;</p><p>Next look: <u>end of June</u>.</p>`;

/** A paragraph in each item and cell. */
const TIPTAP = `<h1>Onboarding for drivers</h1><p>Welcome! <span data-type="mention" class="mention" data-id="7" data-label="Ann Lee">@Ann Lee</span> shows you the depot, and <mark data-color="#ffc078" style="background-color: #ffc078; color: inherit">you get your badge</mark> on day one.</p><ul class="tight" data-tight="true"><li><p>Bring your licence</p><ul class="tight" data-tight="true"><li><p>the card, not a copy</p></li><li><p>also the one for <strong>trailers</strong></p></li></ul></li><li><p>Wear closed shoes</p></li></ul><ul data-type="taskList"><li data-checked="true" data-type="taskItem"><label><input type="checkbox" checked="checked"><span></span></label><div><p>Sign the contract</p></div></li><li data-checked="false" data-type="taskItem"><label><input type="checkbox"><span></span></label><div><p>Watch the <a target="_blank" rel="noopener noreferrer nofollow" href="https://safety.example.com/film">safety film</a></p></div></li><li data-checked="false" data-type="taskItem"><label><input type="checkbox"><span></span></label><div><p>Drive route 7 with somebody</p><ul data-type="taskList"><li data-checked="true" data-type="taskItem"><label><input type="checkbox" checked="checked"><span></span></label><div><p>once by day</p></div></li><li data-checked="false" data-type="taskItem"><label><input type="checkbox"><span></span></label><div><p>once by night</p></div></li></ul></div></li></ul><h2>Your van</h2><table style="min-width: 75px"><colgroup><col style="min-width: 25px"><col style="min-width: 25px"><col style="min-width: 25px"></colgroup><tbody><tr><th colspan="1" rowspan="1"><p>Van</p></th><th colspan="1" rowspan="1"><p>Size</p></th><th colspan="1" rowspan="1"><p>Notes</p></th></tr><tr><td colspan="1" rowspan="1"><p>V-12</p></td><td colspan="1" rowspan="1"><p>small</p></td><td colspan="1" rowspan="1"><p></p></td></tr><tr><td colspan="1" rowspan="1"><p>V-20</p></td><td colspan="1" rowspan="1"><p>large</p></td><td colspan="1" rowspan="1"><p>Brakes pull to the <em>left</em></p></td></tr></tbody></table><img src="/files/van.jpg" alt="A van" title="V-20"><hr><ol><li><p>Start the scanner:</p><pre><code class="language-bash">scan --depot north
scan --list</code></pre></li><li><p>Check the tyres</p><p>All four, and the spare one.</p></li><li><p>Go</p></li></ol><div data-youtube-video=""><iframe width="640" height="480" src="https://www.example.com/embed/42"></iframe></div><p>Lost? Call the <span style="color: rgb(149, 141, 241)">depot</span>.<br>We never sleep.</p>`;

/** All lists are \`ol\`, levels are classes, and each line of code is a block. */
const QUILL = `<h2>Minutes, 12 June</h2><p><strong>Present:</strong> <span class="mention" data-index="0" data-denotation-char="@" data-id="7" data-value="Ann Lee"><span contenteditable="false"><span class="ql-mention-denotation-char">@</span>Ann Lee</span></span>, Bo, Cy</p><p><br></p><p>We spoke about the <span style="color: rgb(230, 0, 0);">late parcels</span> and the new routes.</p><ol><li data-list="bullet"><span class="ql-ui" contenteditable="false"></span>Route 4 takes too long</li><li data-list="bullet" class="ql-indent-1"><span class="ql-ui" contenteditable="false"></span>the bridge is closed until July</li><li data-list="bullet" class="ql-indent-1"><span class="ql-ui" contenteditable="false"></span>the ferry costs 9 euros</li><li data-list="bullet"><span class="ql-ui" contenteditable="false"></span>Route 9 is <em>fine</em></li></ol><p class="ql-align-center">Decisions</p><ol><li data-list="ordered"><span class="ql-ui" contenteditable="false"></span>Take the ferry, <a href="https://ferry.example.com/times" rel="noopener noreferrer" target="_blank">first boat</a></li><li data-list="ordered"><span class="ql-ui" contenteditable="false"></span>Tell customers a day before</li></ol><p><br></p><ol><li data-list="checked"><span class="ql-ui" contenteditable="false"></span>Book the room</li><li data-list="unchecked"><span class="ql-ui" contenteditable="false"></span>Ask the ferry for a <strong style="color: rgb(0, 102, 204);">yearly ticket</strong></li><li data-list="unchecked"><span class="ql-ui" contenteditable="false"></span>Measure route 4 again</li></ol><p><img src="/files/map.png" width="420"></p><div class="ql-code-block-container" spellcheck="false"><div class="ql-code-block" data-language="plain">route 4: 212 minutes</div><div class="ql-code-block" data-language="plain">route 9: 148 minutes</div></div><blockquote>The ferry does not wait for anybody.</blockquote><iframe class="ql-video" frameborder="0" allowfullscreen="true" src="https://video.example.com/embed/7"></iframe><p><br></p>`;

/** Earlier releases of the same editor still fill many wikis. */
const OLD_QUILL = `<h1>Printer in the hall</h1><p>It prints in <u>black</u> only, <s>and in blue</s>.</p><ul><li>Paper is in the left drawer</li><li class="ql-indent-1">white, 80 g</li><li class="ql-indent-1">yellow for <a href="/wiki/54" target="_blank">delivery notes</a></li><li>Toner is in the cellar</li></ul><pre class="ql-syntax" spellcheck="false">lp -d hall -n 2 notes.pdf
lpstat -p hall
</pre><p>Stuck? Open the <strong>back door</strong>, pull slowly.</p><p><br></p><p class="ql-align-right">Cy, in March</p>`;

/** Pasted: spans everywhere, lists that are paragraphs, comments that only Word reads, lines broken anywhere. */
const WORD = `<!--[if gte mso 9]><xml><o:OfficeDocumentSettings><o:AllowPNG></o:AllowPNG></o:OfficeDocumentSettings></xml><![endif]-->
<h1 style="margin-top:12.0pt"><span lang="EN-GB">Contract with the cleaning company<o:p></o:p></span></h1>
<p class="MsoNormal"><span lang="EN-GB" style="font-size:11.0pt;font-family:&quot;Calibri&quot;,sans-serif">The company cleans
all floors on <b>Monday</b> and <b><span style="color:red">Thursday</span></b>, between 6 and 8&nbsp;pm.<o:p></o:p></span></p>
<p class="MsoNormal"><span lang="EN-GB"><o:p>&nbsp;</o:p></span></p>
<p class="MsoListParagraphCxSpFirst" style="text-indent:-18.0pt;mso-list:l0 level1 lfo1"><!--[if !supportLists]--><span lang="EN-GB" style="font-family:Symbol"><span style="mso-list:Ignore">·<span style="font:7.0pt &quot;Times New Roman&quot;">&nbsp;&nbsp;&nbsp;&nbsp;&nbsp;&nbsp; </span></span></span><!--[endif]--><span lang="EN-GB">Kitchens, every visit<o:p></o:p></span></p>
<p class="MsoListParagraphCxSpMiddle" style="text-indent:-18.0pt;mso-list:l0 level1 lfo1"><!--[if !supportLists]--><span lang="EN-GB" style="font-family:Symbol"><span style="mso-list:Ignore">·<span style="font:7.0pt &quot;Times New Roman&quot;">&nbsp;&nbsp;&nbsp;&nbsp;&nbsp;&nbsp; </span></span></span><!--[endif]--><span lang="EN-GB">Windows, twice a year: see <a href="https://clean.example.com/windows"><span style="color:#0563C1">the plan</span></a><o:p></o:p></span></p>
<p class="MsoListParagraphCxSpLast" style="text-indent:-18.0pt;mso-list:l0 level1 lfo1"><!--[if !supportLists]--><span lang="EN-GB" style="font-family:Symbol"><span style="mso-list:Ignore">·<span style="font:7.0pt &quot;Times New Roman&quot;">&nbsp;&nbsp;&nbsp;&nbsp;&nbsp;&nbsp; </span></span></span><!--[endif]--><span lang="EN-GB">Carpets on request<o:p></o:p></span></p>
<h2><span lang="EN-GB">Prices<o:p></o:p></span></h2>
<ol style="margin-top:0cm" start="1" type="1"><li class="MsoNormal" style="mso-list:l1 level1 lfo2"><span lang="EN-GB">The price holds for a year.<o:p></o:p></span></li>
<li class="MsoNormal" style="mso-list:l1 level1 lfo2"><span lang="EN-GB">Extra hours are <i>agreed</i> in writing.<o:p></o:p></span></li></ol>
<table class="MsoTableGrid" border="1" cellspacing="0" cellpadding="0" style="border-collapse:collapse;border:none"><tbody><tr style="mso-yfti-irow:0;mso-yfti-firstrow:yes"><td width="208" valign="top" style="width:155.8pt;border:solid windowtext 1.0pt"><p class="MsoNormal" style="margin-bottom:0cm"><b><span lang="EN-GB">Floor<o:p></o:p></span></b></p></td><td width="208" valign="top" style="width:155.8pt;border:solid windowtext 1.0pt"><p class="MsoNormal" style="margin-bottom:0cm"><b><span lang="EN-GB">A month<o:p></o:p></span></b></p></td></tr>
<tr style="mso-yfti-irow:1"><td width="208" valign="top" style="width:155.8pt"><p class="MsoNormal" style="margin-bottom:0cm"><span lang="EN-GB">Ground floor<o:p></o:p></span></p></td><td width="208" valign="top" style="width:155.8pt;background:#FFF2CC"><p class="MsoNormal" style="margin-bottom:0cm"><span lang="EN-GB">410<o:p></o:p></span></p></td></tr>
<tr style="mso-yfti-irow:2;mso-yfti-lastrow:yes"><td width="208" valign="top" style="width:155.8pt"><p class="MsoNormal" style="margin-bottom:0cm"><span lang="EN-GB">Roof<o:p></o:p></span></p></td><td width="208" valign="top" style="width:155.8pt"><p class="MsoNormal" style="margin-bottom:0cm"><span lang="EN-GB"><o:p>&nbsp;</o:p></span></p></td></tr></tbody></table>
<p class="MsoNormal"><span lang="EN-GB"><img width="300" height="90" src="/files/signature.png" alt="Signature"><o:p></o:p></span></p>
<p class="MsoNormal"><span lang="EN-GB">Signed in two copies.<o:p></o:p></span></p>`;

/**
 * Builds one styled span. The extra text lands at the end of the style value, after the fixed
 * declarations, and in CSS the later of two equal properties wins. So 'font-weight:700;' turns the
 * text bold although font-weight:400 stands earlier in the same attribute, while
 * 'text-decoration:underline;' simply adds a property the base does not set. Bold and underline
 * therefore exist only as styles here, with no strong or u element to find. The extra text must be
 * complete declarations without a double quote, which would end the attribute. The text itself
 * goes in unescaped, so it has to be valid HTML already.
 */
const run = (text: string, more = '') =>
  `<span style="font-size:11pt;font-family:Arial,sans-serif;color:#000000;background-color:transparent;font-weight:400;font-style:normal;white-space:pre-wrap;${more}">${text}</span>`;
/**
 * Wraps finished inline HTML in a paragraph. Unlike in run, the extra text comes after the closing
 * quote of the style, so it is a list of whole attributes and needs its own leading space, as in '
 * role="presentation"'. Without that space it would stick to the quote before it. The paragraph
 * sets both margins to 0pt, so the gaps between blocks in the page below come from separate br
 * elements that stand between the blocks. The content need not come from run: the chart picture is
 * passed in with a span of its own.
 */
const line = (text: string, more = '') =>
  `<p dir="ltr" style="line-height:1.38;margin-top:0pt;margin-bottom:0pt;"${more}>${text}</p>`;
/**
 * Nests three layers, li around line around run, so the words of an item sit in a span in a
 * paragraph in the li. The li is closed here, which means a sublist cannot go inside it: the page
 * below places the inner ul after the item, as its sibling. The level is not worked out from that
 * nesting but passed by hand, so both must be kept in step. For example, item('in the city,
 * always', 2) gives a circle and aria-level="2", while leaving the level out gives a disc and "1".
 * Any level other than 1 gets the circle.
 */
const item = (text: string, level = 1) =>
  `<li dir="ltr" style="list-style-type:${level === 1 ? 'disc' : 'circle'};white-space:pre;" aria-level="${level}">${line(run(text), ' role="presentation"')}</li>`;
/**
 * An empty text is falsy, so the && hands back the empty string itself and the td closes right
 * after it opens, with no paragraph or span inside. The last cell of the North Street row is built
 * this way; without the guard it would hold an empty span in an empty paragraph, which is a
 * different case for a reader of the table. The text '9' becomes a span in a paragraph in the td.
 * The heading row uses the same helper, so 'Shop', 'Mark' and 'Wish' are plain td cells without
 * bold, and nothing but their position marks them as headings.
 */
const cell = (text: string) =>
  `<td style="border-left:solid #000000 1pt;vertical-align:top;padding:5pt 5pt 5pt 5pt;">${text && line(run(text))}</td>`;

/** Pasted: a bold element that is not bold around everything, a span for each run, lists directly in lists. */
const GOOGLE_DOCS = `<meta charset="utf-8"><b style="font-weight:normal;" id="docs-internal-guid-5c1f0a52-7fff-2d8e-91a4-0b6f3f6f2c11"><h2 dir="ltr" style="line-height:1.38;margin-top:18pt;margin-bottom:6pt;">${run('Survey of the spring')}</h2>${line(`${run('We asked 40 shops. ')}${run('Most are happy', 'font-weight:700;')}${run(', three are not: ')}<a href="https://docs.example.com/d/1x/edit" style="text-decoration:none;">${run('all answers', 'text-decoration:underline;')}</a>${run('.')}`)}<br><ul style="margin-top:0;margin-bottom:0;padding-inline-start:48px;">${item('Delivery comes on time')}<ul style="margin-top:0;margin-bottom:0;padding-inline-start:48px;">${item('in the city, always', 2)}${item('in the hills, mostly', 2)}</ul>${item('Boxes are too large')}${item('Drivers are friendly')}</ul><br><div dir="ltr" style="margin-left:0pt;" align="left"><table style="border:none;border-collapse:collapse;"><colgroup><col width="208"><col width="208"><col width="208"></colgroup><tbody><tr style="height:0pt">${cell('Shop')}${cell('Mark')}${cell('Wish')}</tr><tr style="height:0pt">${cell('North Street')}${cell('9')}${cell('')}</tr><tr style="height:0pt">${cell('Old Harbour')}${cell('4')}${cell('Earlier deliveries')}</tr></tbody></table></div><br>${line(`<span style="border:none;display:inline-block;overflow:hidden;width:400px;height:210px;"><img src="https://images.example.com/chart.png" width="400" height="210" style="margin-left:0px;margin-top:0px;"></span>`)}${line(run('The next survey is in autumn.'))}</b><br class="Apple-interchange-newline">`;

/**
 * The markup follows the same patterns as CKEDITOR: figures around the table and picture, labels
 * in the check list, a sublist inside its li. What differs is the text, which has no spaces
 * between words. Mentions, links and coloured spans touch the characters on both sides, and
 * full-width punctuation follows closing tags directly, so a space or line break added around an
 * inline element would change the sentence. Keep the literal in one line for the same reason. The
 * &amp; in the last link is an escape, so the address holds a plain & between its two parameters.
 * One table cell holds nothing but a non-breaking space.
 */
const CHINESE = `<h2>仓库盘点说明</h2><p>每个季度盘点一次，由<span class="mention" data-mention="@wang" data-user-id="21">@王小明</span>负责。<span style="color:hsl(0,75%,60%);">请勿移动货架上的标签</span>。</p><ol><li>打印<a href="/wiki/77">盘点清单</a><ul><li>红色清单用于冷库</li><li>白色清单用于普通仓库</li></ul></li><li>关闭入口，停止收货</li><li>两人一组，一人数一人记</li></ol><figure class="table"><table><thead><tr><th>区域</th><th>负责人</th><th>备注</th></tr></thead><tbody><tr><td>冷库</td><td>李华</td><td>&nbsp;</td></tr><tr><td>二楼</td><td>张伟</td><td>钥匙在<strong>前台</strong></td></tr></tbody></table></figure><figure class="image"><img src="/files/map-cn.png" alt="仓库平面图"></figure><ul class="todo-list"><li><label class="todo-list__label"><input type="checkbox" disabled="disabled" checked="checked"><span class="todo-list__label__description">通知司机</span></label></li><li><label class="todo-list__label"><input type="checkbox" disabled="disabled"><span class="todo-list__label__description">检查扫描枪电量</span></label></li></ul><p>如有差异，请在<a href="https://stock.example.com/diff?lang=zh&amp;year=now">差异系统</a>中登记，并附上照片。</p>`;

/** People also type what Markdown would take for marks. */
const TYPED = `<p>Floor: 12 m<sup>2</sup>, price = a * b * <u>c</u></p><p>#5 is <span style="color: red">open</span>, see [2] and file_name_old</p><p>Run \`\`\` or ~~~</p><p>&lt;x&gt; &amp; | x | **</p>`;

/**
 * The shorthand makes each constant's name the key, so renaming a constant above also renames the
 * key that importers see. String keys keep the order in which they are written, so a loop over
 * this object starts with TYPED, although that constant is declared last. The values are plain
 * strings, finished when the module loads. GOOGLE_DOCS is put together by calls at that moment,
 * and because its helpers are const arrow functions they have to be declared before it. SHIFT_PLAN
 * and FOLDED_PAGES are exports of their own, so code that walks through this object does not meet
 * them.
 */
export const EDITOR_PAGES = {
  TYPED,
  TINYMCE,
  CKEDITOR,
  TIPTAP,
  QUILL,
  OLD_QUILL,
  WORD,
  GOOGLE_DOCS,
  CHINESE,
};

/** The cells of two days and of a task span rows. */
export const SHIFT_PLAN = `<h2>Shifts in June</h2><p>Swap only with <i>Ann Lee</i>.</p><figure class="table"><table><tbody><tr><td>Day</td><td>Who</td><td>Task</td></tr><tr><td rowspan="3"><strong>Monday</strong></td><td><span style="color:red;">Bo Ray</span></td><td>Opens the shop</td></tr><tr><td>Cy Dorn</td><td rowspan="2"><span style="color:green;">Till</span></td></tr><tr><td><u>Di Voss</u></td></tr><tr><td rowspan="2"><strong>Tuesday</strong></td><td>Ed Munk</td><td>Counts the stock</td></tr><tr><td>Flo Pratt</td><td>Closes at <em>eight</em></td></tr><tr><td>Wednesday</td><td>Gil Hart</td><td>Cleans</td></tr></tbody></table></figure><p>Holidays are in the calendar.</p>`;

/**
 * Here the extra text is the whole attribute part of the details tag, with its leading space.
 * Leaving it out gives data-open="0", which is mere data to a browser: only the open attribute
 * unfolds the element, as in ' class="wkd-note" open'. Passing '' is not the same as leaving it
 * out, since a default applies only to undefined, so the last question gets a bare details tag.
 * The title is HTML and may hold tags, such as the em in the second question. The body follows the
 * summary without a wrapper. All four questions end in the same paragraph, so that text does not
 * tell which section it belongs to.
 */
const section = (title: string, html: string, more = ' data-open="0"') =>
  `<details${more}><summary>${title}</summary>${html}</details>`;
/**
 * The extra text goes inside the class value, so it is a class name with a leading space: '
 * active' gives class="wkd-tab active". The title becomes a quoted attribute, unlike the title of
 * section, so it must be free of double quotes and cannot carry markup. An empty title yields ''
 * from the &&, and the attribute is then absent instead of empty: tab('', '<p>Everybody else</p>')
 * gives a div with just its class. Titles are not unique within a group. The second group of GATES
 * has York twice with different bodies, so anything keyed by title would lose one of them.
 */
const tab = (title: string, html: string, more = '') =>
  `<div class="wkd-tab${more}"${title && ` data-title="${title}"`}>${html}</div>`;
/**
 * Takes tabs already built by tab and joins them with an empty string. Putting the array straight
 * into the template would write commas between them, and these would show up as text. The tabs
 * thus become direct children of the wrapper with no whitespace in between. Nothing here picks an
 * active tab: in GATES the first group has one because its York tab asks for it, the second group
 * has none. Groups and sections can hold each other; in CHAPTERS a section holds a group whose
 * Windows tab holds another section. FOLDED_PAGES calls this helper, tab and section while the
 * module loads, so all three must stay above it.
 */
const tabs = (...inside: string[]) => `<div class="wkd-tabs">${inside.join('')}</div>`;

/** The wiki's own pages, full of collapsed sections and tabs. */
export const FOLDED_PAGES = {
  QUESTIONS: `<h2>Questions of customers</h2><p>Answer within a day.</p>
${section('Where is my parcel?', '<p>Look into the <a href="https://parcels.example.com">list of parcels</a>.</p><p>Call us.</p>')}
${section('Can I pay <em>later</em>?', '<p>Yes, within <span style="color: red">14 days</span>.</p><p>Call us.</p>')}
${section('How do I send it back?', '<ol><li>Pack it.</li><li>Print the label.</li></ol><p>Call us.</p>', ' class="wkd-note" open')}
${section('Who may open the safe?', '<p>Call us.</p>', '')}
<h2>More</h2><p>Ask <i>Bo</i>.</p>`,
  GATES: `<p>Each city has its own gate.</p>${tabs(
    tab('York', '<p>Gate 3, open from <b>6 to 22</b></p><ul><li>Ring twice</li><li>Show your badge</li></ul>', ' active'),
    tab('Leeds', '<p>Gate 5</p><pre data-lang="bash"><code>gate --open 5\ngate --log</code></pre><p>Closed on Sundays</p>'),
    tab(
      'Hull',
      '<table><tbody><tr><th>Day</th><th>Gate</th></tr><tr style="color: red"><td>Monday</td><td>1</td></tr></tbody></table>',
    ),
  )}<p style="text-align: center">Lost? Call the depot.</p>${tabs(tab('York', '<p>Ann</p>'), tab('', '<p>Everybody else</p>'), tab('York', '<p>Bo</p>'))}`,
  CHAPTERS: `${section(
    'Before you start',
    `<p>Read this <mark>first</mark>.</p>${tabs(tab('Linux', '<p>Open a shell</p>'), tab('Windows', `<p>Open the menu</p>${section('No menu?', '<p>Press the key</p>')}`))}<p>Then go on.</p>`,
  )}<ul><li>Take the key${section('Which one?', '<p>The red one</p>')}</li><li>Open the door</li></ul>${section(
    'At the end',
    `<h3>Lights</h3><p>Switch them off</p><h3>Doors</h3><p>Lock them</p>${section('Alarm', '<p>Press 1, then 2</p>')}`,
  )}`,
};
