#!/usr/bin/env perl
# Fails when the code asks for a dialog, menu, picture, string or catalogue text that doesn't exist. It reads
# numbers, and constants of the same file or its header. Pictures that come out of tables are noticed when a
# journey loads them (tests/support/program/journey.cpp).
use strict;
use warnings;
use File::Find;

sub slurp { open(my $file, '<', $_[0]) or return ''; local $/; <$file> }

my %exists;
for (map { slurp($_) } glob 'resources/*.rc') {
    $exists{"\L$2\E $1"} = 1 while /^(\d+) (DIALOG|MENU|ACCELERATORS)/mg;
    $exists{"string $1"} = 1 while /^\s+(\d+) "/mg;
}
m{(\w+)s/(\w+)\.} and $exists{"$1 $2"} = 1 for glob 'resources/{icons,cursors,bitmaps}/*';
my %groups = slurp('engine/foundation/message_group.cpp') =~ /"(\w+)", "(kMess\w+)"/g;
my %arrays = slurp('resources/program/Language/English/Cross/messages.xml') =~ m{<key>(\w+)</key>\s*<array>(.*?)</array>}sg;
for my $name (grep { $groups{$_} } keys %arrays) {
    my $number = 0;
    $exists{"$groups{$name} " . ++$number} = length $1 while $arrays{$name} =~ m{<string>(.*?)</string>}sg;
}

my $any_group = join '|', values %groups;
my $id = qr/\s*(\d+|k[A-Z]\w*)\s*/;
my @requests = (
    [dialog => qr/(?:\bC(?:[A-Z]\w*)?(?:Dialog|Page|FormView)|FindDialogTemplate)\($id[,)]/],
    [dialog => qr/\bk\w*Template = (\d+)/],
    [menu => qr/LoadMenu\($id\)/],
    [accelerators => qr/LoadAccelerators\($id\)/],
    [icon => qr/(?:LoadIcon|SetIcon)\($id[,)]/],
    [icon => qr/SetIcon\(\w+,$id\)/],
    [cursor => qr/LoadCursor\($id\)/],
    [bitmap => qr/LoadBitmap\($id\)/],
    # A string that is asked for with its English text needs no entry.
    [string => qr/(?:GetResourceString|LoadString|ShowMessageBoxID)\($id\)/],
);

my (@sources, %missing);
my $checked = 0;
find(sub { push @sources, $File::Find::name if /\.cpp$/ }, qw(engine Win));
for my $path (@sources) {
    my $code = slurp($path =~ s/cpp$/h/r) . slurp($path);
    my %constants = $code =~ /\b(k[A-Z]\w*) = (\d+)[;,]/g;
    my $check = sub {
        my ($kind, $number) = ($_[0], $constants{$_[1]} // $_[1]);
        return if $number !~ /^[1-9]/;
        ++$checked;
        $missing{"$path: $kind $number\n"} = 1 unless $exists{"$kind $number"};
    };
    $check->($1, $2) while $code =~ /\(($any_group),$id[,)]/g;
    for my $request (@requests) {
        $check->($request->[0], $_) for $code =~ /$request->[1]/g;
    }
}
print "$checked requests checked.\n", map { "Missing: $_" } sort keys %missing;
exit(%missing || $checked == 0 ? 1 : 0);
