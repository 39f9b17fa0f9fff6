#!/usr/bin/env perl
# Fails when the code or a dialog asks for a dialog, menu, picture, string or catalogue text that doesn't exist,
# when an English text in the code isn't the string with its number, and when controls of a dialog share a number.
# It follows numbers through constants, enumerations, tables and local variables. With -v it lists
# the requests it cannot follow; journeys notice missing pictures among those (tests/support/program/journey.cpp).
use strict;
use warnings;
use File::Find;
use List::Util qw(first);

sub slurp { open(my $file, '<', $_[0]) or return ''; local $/; <$file> }

# --- What exists ---

my %exists;
my $scripts = join '', map { slurp($_) } glob 'resources/*.rc';
$exists{"\L$2\E $1"} = 1 while $scripts =~ /^(\d+) (DIALOG|MENU|ACCELERATORS|TOOLBAR)/mg;
my $quoted = qr/"(?:[^"\\]|\\.|"")*"/;
my %strings = $scripts =~ /^\s+(\d+) ($quoted)/mg;
$exists{"string $_"} = 1 for keys %strings;
m{(\w+)s/(\w+)\.} and $exists{"$1 $2"} = 1 for glob 'resources/{icons,cursors,bitmaps,commands}/*';
/^(?:icon|bitmap) (.*)/ and $exists{"picture $1"} = 1 for keys %exists;
my %groups = slurp('engine/foundation/texts/message_group.cpp') =~ /"(\w+)", "(kMess\w+)"/g;
my %arrays = slurp('resources/program/Language/English/Cross/messages.xml') =~ m{<key>(\w+)</key>\s*<array>(.*?)</array>}sg;
for my $name (grep { $groups{$_} } keys %arrays) {
    my $number = 0;
    $exists{"$groups{$name} " . ++$number} = length $1 while $arrays{$name} =~ m{<string>(.*?)</string>}sg;
}

# --- Reading the code ---

# Without comments and casts. A text that isn't empty becomes TEXT and its place in @texts.
my (%code, @texts);
find({no_chdir => 1, wanted => sub {
    return unless /\.(cpp|h)$/;
    $code{$_} = slurp($_) =~ s{(#include "[^"]*")|//.*|'(?:\\.|[^'\\])'|("")|"((?:\\.|[^"\\])+)"|static_cast<[\w:]+>}
                              {$1 // $2 // (defined $3 ? 'TEXT' . (push(@texts, $3) - 1) : '')}ger;
}}, qw(engine Win platform));

my $nested = qr/((?:[^(){}]++|\((?-1)\)|\{(?-1)\})*+)/;

sub split_list {
    my ($list, @items) = @_;
    push @items, $1 =~ s/^\s+|\s+$//gr while $list =~ /((?:[^(){},]++|[({]$nested[)}])++)/g;
    return grep { length } @items;
}

# The file, then the headers it includes.
my %scopes;
sub scope {
    my ($path) = @_;
    return $scopes{$path} //= do {
        my @paths = ($path);
        my %seen;
        for (my $i = 0; $i < @paths; ++$i) {
            push @paths, grep { $code{$_} && !$seen{$_}++ } $code{$paths[$i]} =~ /#include "(.*?)"/g;
        }
        join '', @code{@paths};
    };
}

sub enumeration {
    my ($text, $type) = @_;
    return $text =~ /\benum (?:class )?(?:\[\[\w+\]\] )?$type\b[^{;]*\{(.*?)\}/s ? $1 : '';
}

# One member of all rows of the tables whose structure has it.
sub column {
    my ($path, $member) = @_;
    my $scope = scope($path);
    return unless $scope =~ /\bstruct ?([\w:]*) \{([^{}]*\b$member\b[^{}]*)(?:\{|\}(?: (\w+))?)/;
    my ($type, $body, $table) = ($1, $2, $3);
    my @members = $body =~ s/.*\(.*//gr =~ /(\w+)(?: = [^;]*)?;/g;
    my $index = first { $members[$_] eq $member } 0 .. $#members;
    return unless defined $index;
    my $start = $table ? qr/\b$table\[\] = / : qr/\b$type(?:, \d+>)? \w+(?:\[\w*\])?(?: = |\{)/;
    my @cells;
    for my $rows (map { /$start\{$nested\}/g } $path =~ /cpp$/ && $code{$path} =~ /struct $type/ ? $code{$path} : values %code) {
        for my $row (map { [split_list(s/^\{|\}$//gr)] } split_list($rows)) {
            push @cells, $row->[0] =~ /^\./ ? map { /^\.$member = (.*)/s } @$row : $row->[$index] // ();
        }
    }
    return @cells;
}

# All numbers that an expression can have, as far as they are written down.
sub numbers {
    my ($path, $expression, $depth) = @_;
    return if ++$depth > 20;
    my $follow = sub { map { numbers($path, $_, $depth) } @_ };
    local $_ = $expression =~ s/^\s+|\s+$//gr;
    return $_ if /^-?\d+$/;
    return $follow->(split_list($1)) if /^[({]$nested[)}]$/;
    return $follow->($1, $2) if /^[^?]*\?(.*?)\s:\s(.*)$/s;
    return $follow->(map { (split_list(s/^\{|\}$//gr))[1] } split_list($1))
        if /^(\w+)\[.*\]\.second$/ && scope($path) =~ /\b$1\[\] = \{$nested\}/;
    return $follow->(column($path, $1)) if /(?:\.|->)(\w+)$/;
    if (my ($function) = /^(\w+)\(/) {
        return $code{$path} =~ /^\w[^(\n]* $function\($nested\) \{(.*?)^\}/ms ? $follow->($2 =~ /return ([^;]*);/g) : ();
    }
    if (my ($type, $name) = /^(\w+)::(k\w+)$/) {
        return $1 if enumeration(scope($path), $type) =~ /\b$name = (\d+)/;
        $_ = $name;
    }
    my ($name) = /^(\w+)(?:\[.*\])?$/s or return;
    my $definition = qr/\b$name(?:\[\w*\])* =\s((?:[^(){},;]++|[({]$nested[)}])++)/;
    return if $name !~ /^(k[A-Z]|[A-Z]{2})/;
    return $follow->($1) if scope($path) =~ $definition;
    # An enumerator without a value follows the one before it.
    return scope($path) =~ /\benum [^{;]*\{[^}]*?(\w+)(?: = \w+)?,\s+$name\b/ ? map { $_ + 1 } $follow->($1) : ();
}

# The same for an argument, which may also be a variable of the function that the place is in.
sub numbers_of_argument {
    my ($path, $place, $argument) = @_;
    my @numbers = numbers($path, $argument);
    return @numbers if @numbers;
    my ($variable) = $argument =~ /^\(?([a-z]\w*)(?:\[.*\])?\)?$/ or return;
    my ($function) = substr($code{$path}, 0, $place) =~ /.*^(?=[A-Za-z].*?\()(.*)/ms or return;
    return map { numbers($path, $_) } grep { defined } $function =~ /\b$variable(?:\[\])?(?: =\s([^;]*);| : (\w+)\))/g;
}

# --- What is asked for ---

# Kind, place of the argument, functions, and what their arguments must look like.
my @requests = (
    [dialog => 0, 'C(?:[A-Z]\w*)?(?:Dialog|Dlg|Page|FormView)|CDisclosureWindow|FindDialogTemplate'],
    [dialog => 0, 'Create', qr/^\w*Template\w*,|\.templateId,/],
    [menu => 0, 'LoadMenu'],
    [toolbar => 0, 'LoadToolbar'],
    [accelerators => 0, 'LoadAccelerators'],
    [icon => 0, 'LoadIcon|SetIcon'],
    [icon => 1, 'SetIcon'],
    [icon => 2, 'DlgItemSetButtonIcon'],
    [command => 0, 'LoadCommandIcon'],
    [cursor => 0, 'LoadCursor', qr/^(?!IDC_|.*\? IDC_)/],
    [bitmap => 0, 'LoadBitmap|SetBitmap'],
    [picture => 1, 'AddStringWithBitmap'],
    [string => 0, 'LoadString|ShowMessageBoxID|SetMainStatusText|ShowStatusMessage|SetTooltipText'],
    [string => 1, 'RunServiceCommand'],
    # A string that is asked for with its English text needs no entry.
    [string => 0, 'GetResourceString', qr/^[^,]*$/],
    [string => 1, 'GetLocalizedString', qr/^"",/],
    [catalogue => 1, '\w+', qr/^kMess(?!age)/],
    [kMessPrefixes => 0, 'CatalogueText'],
    [kMessDefaultSetup => 0, 'GetDefaultSetupName'],
);
# Every value of these is the number of a text.
my %text_enumerations = (
    CameraText => 'kMessCameraProgress',
    ScannerMessage => 'kMessScanner',
    ScannerProgressText => 'kMessScannerProgress',
    ScanStatus => 'kMessScannerErrors',
    SetupText => 'kMessLocations',
);
# Constants that say by their name what they are.
my %constant_names = (
    dialog => 'k\w*Template|kDialog', icon => 'k\w+Icons?', cursor => 'k\w*Cursor\w*', picture => 'k\w+Bitmap',
);

my (%asked, %not_followed);
sub ask { my ($path, $kind, @numbers) = @_; $asked{"$kind $_"}{$path} = 1 for grep { $_ > 0 } @numbers }

for my $path (sort keys %code) {
    my $text = $code{$path};
    for my $request (@requests) {
        my ($kind, $index, $functions, $condition) = @$request;
        next if $kind eq 'dialog' && $path =~ /^engine/;
        while ($text =~ /\b(?:$functions)\((?=$nested\))/g) {
            my ($list, $place) = ($1, pos $text);
            next if $condition && $list !~ $condition;
            my @arguments = split_list($list);
            my $argument = $arguments[$index] // next;
            my @numbers = numbers_of_argument($path, $place, $argument);
            ask($path, $kind eq 'catalogue' ? $arguments[0] : $kind, @numbers);
            my $is_no_number = $argument =~ /[\w*&>] \w+( = .*)?$|^(Load|TEXT|false|true|this|nullptr)/;
            $not_followed{"$path: $kind $argument"} = 1 unless @numbers || $is_no_number || $path =~ /^platform/;
        }
    }
    ask($path, $text_enumerations{$_}, enumeration($text, $_) =~ /= (\d+)/g) for keys %text_enumerations;
    for my $kind (keys %constant_names) {
        my @names = $text =~ /constexpr (?:int|UINT|LPARAM) ($constant_names{$kind})\b/g;
        ask($path, $kind, map { numbers($path, $_) } @names);
    }
}
ask('resources', 'icon', $scripts =~ /^\s+ICON (\d+),/mg);
# A button with two modes finds its pictures by its text.
$asked{"bitmap $_"}{resources} = 1 for map { ("${_}U", "${_}D") } $scripts =~ /"(CROP|PICK[A-Z]+)", /g;
ask('resources', 'menu', $scripts =~ /^MENU (\d+)/mg);

# --- Texts and controls ---

my @faults;

# A text in the code, possibly in several pieces, against the string with that number.
sub compare_text {
    my ($path, $number, $places) = @_;
    my $string = substr($strings{$number} // return, 1, -1) =~ s/""/\\"/gr;
    my $text = join '', @texts[$places =~ /\d+/g];
    push @faults, qq(String $number is "$string", but "$text" in $path) if $text ne $string;
}

# A text and the number of its string stand side by side, in either order. The number may be a constant.
my $text = qr/TEXT\d+(?:\s+TEXT\d+)*/;
for my $path (grep { !/^engine/ } sort keys %code) {
    my @pairs = ($code{$path} =~ /\b(\w+),\s+(?=($text))/g, reverse $code{$path} =~ /($text),\s+(?=(\w+))/g);
    while (my ($number, $places) = splice @pairs, 0, 2) {
        ($number) = $code{$path} =~ /\b$number = (\d+)/ or next if $number =~ /\D/;
        compare_text($path, $number, $places);
    }
}
# The engine repeats only the names of frames, which it counts from 1.
my $frames = 'engine/imagemodel/frames/frame_tables.cpp';
compare_text($frames, 30999 + $1, $2) while $code{$frames} =~ /\{\d+, (\d+), ($text)/g;

while ($scripts =~ /^(\d+) DIALOG.*?^BEGIN$(.*?)^END$/msg) {
    my ($dialog, $controls, %count) = ($1, $2);
    ++$count{$_} for $controls =~ /^\s+(?:EDITTEXT|COMBOBOX|LISTBOX|SCROLLBAR|\w+ (?:$quoted|\d+),) (\w+)/mg;
    delete $count{IDC_STATIC};
    push @faults, map { "Dialog $dialog has $count{$_} controls with the number $_" } grep { $count{$_} > 1 } sort keys %count;
}

my @missing = grep { !$exists{$_} } sort keys %asked;
print map { "Not followed: $_\n" } sort keys %not_followed if "@ARGV" eq '-v';
print map { "Missing: $_ (" . join(', ', sort keys %{$asked{$_}}) . ")\n" } @missing;
print map { "$_\n" } @faults;
printf "%d resources are asked for.\n", scalar keys %asked;
exit(@missing || @faults || !%asked ? 1 : 0);
