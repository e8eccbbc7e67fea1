# Generates icon files from the rows of icon tables, coloured from the palette at the top of the style sheet.
#   awk -v set=ICON_SET -v out=FOLDER -f icons.awk SHEET TABLE…

function fail(message) {
    print FILENAME ":" FNR ": " message > "/dev/stderr"
    exit 1
}

function draw(file, colour, width,    source, target, line, found) {
    if (!(colour in palette)) fail("the palette has no colour " colour)
    source = set "/" $2 ".svg"
    target = out "/" file ".svg"
    while ((getline line < source) > 0) {
        gsub(/currentColor/, palette[colour], line)
        sub(/stroke-width="2"/, "stroke-width=\"" (width ? width : 1.75) "\"", line)
        print line > target
        found = 1
    }
    if (!found) fail("the icon set has no icon " $2)
    close(source)
    close(target)
}

BEGIN { FS = "\t" }

NR == FNR {
    if (split($0, word, " ") >= 2 && word[1] ~ /^[a-z-]+$/ && word[2] ~ /^#[0-9A-F]+$/) palette[word[1]] = word[2]
    next
}

/^#/ || NF == 0 { next }

{
    split($3, note, ";")
    split(note[1], wanted, " ")
    variants = wanted[1]
    own = wanted[2]
    if (($1 in rows) && rows[$1] != $2 note[1]) fail($1 " is already another icon")
    rows[$1] = $2 note[1]

    if (variants == "big") draw($1, "edge", 0.3)
    else if (variants == "0") draw($1, own ? own : "icon")
    else if (variants ~ /^[148]$/) draw($1 "_n", own ? own : "icon")
    else fail("the third column must begin with 0, 1, 4, 8 or big")

    if (variants ~ /^[48]$/) {
        draw($1 "_h", own ? own : "text")
        draw($1 "_p", own ? own : "text-quiet")
        draw($1 "_d", "icon-off")
    }
    if (variants == "8") {
        draw($1 "_select_n", "chosen")
        draw($1 "_select_h", "chosen")
        draw($1 "_select_p", "chosen")
        draw($1 "_select_d", "chosen-off")
    }
}
